import { agentShells, answerHint, withOwnMark } from '@varlo/protocol'
import { type Environment, quoteArgument, quoteCommand } from '../platform'
import { bridgeCommand } from '../platform/bridgeCommand'

type HintNeeds = { environment: Environment; socketPath: string }

export const ANSWER_HINT = answerHint('varlo-bridge', { shells: agentShells(process.platform) })

export function launcherAnswerHint(launcher: string): string {
  return answerHint(launcher)
}

/** A thread's commands have neither a terminal's search path nor its identity, so the hint spells out both. */
export function threadHint({ environment, socketPath }: HintNeeds, key: string): string {
  const command = quoteCommand(bridgeCommand(environment), environment)
  const options = `--socket ${quoteArgument(socketPath, environment)} --key ${key}`
  // Those words are quoted for the shell that terminals run.
  const shell = process.platform === 'win32' ? 'powershell' : 'posix'
  return (
    `${withOwnMark(answerHint(command, { options, shells: [shell] }))} The key is this run's own: ` +
    "it works while this thread's turn runs and for an hour after, 12 hours at most."
  )
}
