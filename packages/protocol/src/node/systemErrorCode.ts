import { isRecord } from '../isRecord'

/** The operating system's code for a failure, such as `ENOENT`; nothing for any other error. */
export function systemErrorCode(error: unknown): string | undefined {
  return isRecord(error) && typeof error.code === 'string' ? error.code : undefined
}
