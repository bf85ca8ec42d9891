import { systemErrorCode } from './systemErrorCode'

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // Another user's process may not be signalled, but it is there.
    return systemErrorCode(error) === 'EPERM'
  }
}
