import { CliError } from '../errors'
import { isHeardByBridge } from '../joined/bridgeRun'
import { currentJoined } from '../joined/currentJoin'
import { type JoinOptions, joinSession } from '../joined/joinSession'
import type { Join } from '../joined/sessionFiles'
import { AS_AGENT, AS_BRIDGE_RUN, type CommandContext } from './context'

export async function requireJoin(context: CommandContext, otherWay = ', or varlo pair to pair it'): Promise<Join> {
  const join = await currentJoined(context.env)
  if (join) return join
  throw new CliError('not_joined', `This session hasn't joined the room. ${await wayIn(context, otherWay)}`)
}

/** A second run would answer in the place of the one that the message was for. */
export async function refuseRunOfBridge({ env }: CommandContext): Promise<void> {
  if (await isHeardByBridge(env)) throw new CliError('already_joined', AS_BRIDGE_RUN)
}

export function joinAsPerson({ env, cwd, personClient }: CommandContext, options: JoinOptions) {
  const refusal =
    'varlo join makes this session a run of the person it works for, who has yet to sign in here: ask them to run ' +
    '`varlo login`. With a key of your own, in VARLO_AGENT_KEY, you need no join.'
  return joinSession(options, { env, cwd, signIn: () => personClient(refusal) })
}

async function wayIn({ env, hasAgentKey }: CommandContext, otherWay: string): Promise<string> {
  if (await isHeardByBridge(env)) return AS_BRIDGE_RUN
  if (await hasAgentKey()) return AS_AGENT
  return `Run \`varlo join --team <team>\` in it first${otherWay}.`
}
