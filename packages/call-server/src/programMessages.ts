export interface CallKeys {
  key: string
  secret: string
}

/** Who wants to hear which call. */
export interface Joiner {
  callName: string
  identity: string
}

/** A `connection` comes with its socket. */
export type ToCallServer =
  | { type: 'settings'; keys: CallKeys; mediaPort?: number }
  | { type: 'connection' }
  | { type: 'answer'; question: number; mayHear: boolean }
  | { type: 'proof'; challenge: string; proof: string }

export type FromCallServer =
  | { type: 'ready'; mediaPort: number }
  | { type: 'question'; question: number; joiner: Joiner }
  /** From whoever wants to know first whose port this is. */
  | { type: 'challenge'; challenge: string }
