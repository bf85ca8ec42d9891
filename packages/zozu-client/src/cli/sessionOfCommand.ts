import { CliError } from '../errors'
import { currentJoined } from '../joined/currentJoin'
import { type JoinOptions, joinSession } from '../joined/joinSession'
import type { Join } from '../joined/sessionFiles'
import type { CommandContext } from './context'

export async function requireJoin({ env }: CommandContext, otherWay = ', or varlo pair to pair it'): Promise<Join> {
  const join = await currentJoined(env)
  if (join) return join
  const message = `This session hasn't joined the room. Run \`varlo join --team <team>\` in it first${otherWay}.`
  throw new CliError('not_joined', message)
}

export function joinAsPerson({ env, cwd, personClient }: CommandContext, options: JoinOptions) {
  const refusal = "varlo join acts as you: sign in with `varlo login` first (an agent key can't join)."
  return joinSession(options, { env, cwd, signIn: () => personClient(refusal) })
}
