import { win32 } from 'node:path'

/** A program of Windows itself. For a bare name Windows first looks in the current folder, which may be anyone's repository. */
export function systemProgram(...path: string[]): string {
  return win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', ...path)
}
