import type { Command } from 'commander'
import type { ZozuClient } from '../client/zozuClient'
import { usageError } from '../errors'
import { currentJoined, sessionFromEnv } from '../joined/currentJoin'
import { asRun } from '../joined/leaving'
import { endPair, inPairText, pairCodeText, pairName, vJoinedPair, vPairCode } from '../joined/pairs'
import type { CommandContext } from './context'
import { joinAsPerson } from './sessionOfCommand'

const FOR_SESSIONS =
  "varlo pair is for an agent's session: start Claude Code or Codex, and ask it to run this command. Another agent runs " +
  '`varlo join --harness <name>` first. People start and join Pairs in the app, under Pairs.'

interface PairOptions {
  resume?: string | true
  end?: string | true
  new?: true
  pair?: string
}

export function addPairCommand(program: Command, context: CommandContext): void {
  program
    .command('pair [code]')
    .description(
      'Pair this session with runs of people in other teams or none (ADR 0027): with no code, make a pair code for one ' +
        "more run to join; with a code, join that Pair. Joins this session first, in no team, if it hasn't joined",
    )
    .option('--resume [pairId]', 'put this session back in one of your Pairs, after your earlier run there ended')
    .option('--end [pairId]', 'end one of your Pairs, for everyone in it, with your own sign-in')
    .option('--new', 'make a code for a new Pair even if this session is in one')
    .option('--pair <pairId>', "with no code: which of this session's Pairs the code is for")
    .action(async (code: string | undefined, options: PairOptions) => {
      if ([code, options.resume, options.end].filter((way) => way !== undefined).length > 1) {
        throw usageError('Pass one: a code to join, --resume, or --end.')
      }
      if (options.end !== undefined) return end(context, pairIdOf(options.end))
      const current = await currentJoined(context.env)
      if (!current && !sessionFromEnv(context.env)) throw usageError(FOR_SESSIONS)
      const joined = current ? { join: current, text: '' } : await joinAsPerson(context, { hooks: true })
      const { answer, text } = await asRun(joined.join, (client) => pairUp(client, code, options))
      await context.print(answer, [text, joined.text].filter(Boolean).join('\n\n'))
    })
}

async function end({ personClient, print }: CommandContext, pairId?: string): Promise<void> {
  const pair = await endPair(
    await personClient("A Pair's people end it: one of them signs in here with `varlo login` first."),
    pairId,
  )
  await print(
    { pairId: pair.pairId, ended: true },
    `Ended ${pairName(pair)}: its runs and agents left it, and its people can still read it in Varlo Roda.`,
  )
}

async function pairUp(run: ZozuClient, code: string | undefined, options: PairOptions) {
  if (code === undefined && options.resume === undefined) {
    const answer = await run.ask('joined.pairCode', { pairId: options.pair, new: options.new }, vPairCode)
    return { answer, text: pairCodeText(answer) }
  }
  const answer =
    code === undefined
      ? await run.ask('joined.pairResume', { pairId: pairIdOf(options.resume) }, vJoinedPair)
      : await run.ask('joined.pairJoin', { code }, vJoinedPair)
  return { answer, text: inPairText(answer) }
}

function pairIdOf(option: string | true | undefined): string | undefined {
  return option === true ? undefined : option
}
