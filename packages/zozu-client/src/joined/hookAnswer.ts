export interface HookAnswer {
  /** 2 wakes an idle session and shows it `stderr`. */
  code: 0 | 2
  stdout?: string
  stderr?: string
  /** To be called once the output has been written. */
  ack?(): Promise<void>
}

export const SILENCE: HookAnswer = { code: 0 }
