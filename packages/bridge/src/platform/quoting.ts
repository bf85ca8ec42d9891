import { psQuote, quoteCmdArgument, shQuote, shQuoteIfNeeded } from '@varlo/protocol/quoting'
import type { Environment, Platform } from './environment'
import { windowsShell, windowsShellKind } from './shells'

// PowerShell parts a word at a comma, and an option at a dot.
const PLAIN_IN_POWERSHELL = /^(?!-[^-].*\.)[\w+=:./\\-]+$/

/** One word, for the shell that terminals run. */
export function quoteArgument(
  word: string,
  env: Environment = process.env,
  platform: Platform = process.platform,
): string {
  if (platform !== 'win32') return shQuote(word)
  if (usesCmd(env)) return quoteCmdArgument(word)
  return PLAIN_IN_POWERSHELL.test(word) ? word : psQuote(word)
}

export function quoteCommand(
  words: string[],
  env: Environment = process.env,
  platform: Platform = process.platform,
): string {
  const quoted = words.map((word) => quoteArgument(word, env, platform))
  // PowerShell would print a quoted program path instead of running it.
  const needsCallOperator = platform === 'win32' && quoted[0] !== words[0] && !usesCmd(env)
  return `${needsCallOperator ? '& ' : ''}${quoted.join(' ')}`
}

/** For a person's own command, which the room shows as they gave it. */
export function commandLine(words: string[]): string {
  return process.platform === 'win32' ? quoteCommand(words) : words.map(shQuoteIfNeeded).join(' ')
}

function usesCmd(env: Environment): boolean {
  return windowsShellKind(windowsShell(env)) === 'cmd'
}
