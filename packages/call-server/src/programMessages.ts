export interface CallKeys {
  key: string
  secret: string
}

/** A `connection` comes with its socket. */
export type ToCallServer = { type: 'settings'; keys: CallKeys; mediaPort?: number } | { type: 'connection' }

export interface FromCallServer {
  mediaPort: number
}
