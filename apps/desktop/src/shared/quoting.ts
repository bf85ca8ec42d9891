import { psQuote, shQuote } from '@varlo/protocol/quoting'

export { psQuote, shQuote }

export function launcherCommand(launcher: string, platform: string): string {
  return platform === 'win32' ? `& ${psQuote(launcher)}` : shQuote(launcher)
}
