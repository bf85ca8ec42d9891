import type { Command } from 'commander'
import { v } from 'convex/values'
import { usageError } from '../errors'
import { withHome } from '../home'
import { isHookEvent } from '../joined/claudeHook'
import type { JoinOptions } from '../joined/joinSession'
import { KEEPER_COMMAND } from '../joined/keeperProcess'
import { asRun, leave } from '../joined/leaving'
import { openText } from '../joined/texts'
import type { CommandContext } from './context'
import { runHook } from './hookCommand'
import { addPairCommand } from './pairCommand'
import { joinAsPerson, refuseRunOfBridge, requireJoin } from './sessionOfCommand'

const vOpenness = v.object({ open: v.boolean(), runId: v.string() })

export function addJoinCommands(program: Command, context: CommandContext): void {
  program
    .command('join')
    .description(
      'Join this Claude Code, Codex or other agent session to a team as a live run of yours. It starts closed, there ' +
        'only for you and your agents, unless you pass --open; with no --team, in no team, only to pair',
    )
    .option(
      '--team <team>',
      'the team: its name or teamId (varlo whoami lists yours). Leave it out to join in no team, only to pair with varlo pair',
    )
    .option('--title <text>', 'what the session is working on, shown beside its name')
    .option(
      '--harness <name>',
      'for an agent other than Claude Code or Codex: its name, such as grok-build or opencode',
    )
    .option('--session <id>', "the harness's session id, when its variable isn't set")
    .option(
      '--open',
      'open it to the team, so anyone in it can see it and message it. Joining again without it keeps it as it was',
    )
    .option(
      '--channel',
      "hear messages through the varlo-room channel (varlo-mcp --channel, with Claude Code's development channels flag) instead of hooks",
    )
    .option('--no-hooks', 'add no hooks: the session reads its messages with varlo inbox')
    .action(async (options: JoinOptions) => {
      await refuseRunOfBridge(context)
      const { join, isOpen, text } = await joinAsPerson(context, options)
      const { runId, label, teamId, hearing, via, hooks } = join.session
      const open = runId ? isOpen : undefined
      await context.print({ runId, label, teamId, open, hearing, via, settingsFile: hooks?.file }, text)
    })

  addPairCommand(program, context)

  program
    .command('leave')
    .description(
      "End this session's joined run: it leaves the team's live runs, and the hooks varlo join added come out",
    )
    .action(async () => {
      const join = await requireJoin(context)
      const { label, teamId, team } = join.session
      await leave(join, 'left')
      await context.printText(
        `Left: ${label} is no longer ${teamId ? `a live run in ${team}` : 'in the room or its Pairs'}.`,
      )
    })

  program
    .command('open')
    .description("Open this session's joined run to its team: anyone in it can then see it and message it")
    .action(() => setOpen(context, true))

  program
    .command('close')
    .description(
      "Close this session's joined run: only you and your agents can see it or message it, " +
        "and for the rest of the team it isn't there",
    )
    .action(() => setOpen(context, false))
}

/** What a join itself runs. */
export function addHiddenCommands(program: Command, context: CommandContext): void {
  program
    .command('hook', { hidden: true })
    .description('Run by the Claude Code hooks varlo join adds')
    .command('claude <event>')
    .option('--home <dir>', 'VARLO_HOME')
    .action(async (event: string, { home }: { home?: string }) => {
      if (!isHookEvent(event)) throw usageError(`Unknown hook event ${event}.`)
      context.exitCode = await runHook({ event, home }, context.env, context)
    })

  program
    .command(`${KEEPER_COMMAND} <key>`, { hidden: true })
    .description("Keeps a joined session's run live; varlo join starts it")
    .option('--home <dir>', 'VARLO_HOME')
    .action(async (key: string, { home }: { home?: string }) => {
      const { keep } = await import('../joined/keeper')
      await keep(withHome(context.env, home), key)
    })
}

async function setOpen(context: CommandContext, open: boolean): Promise<void> {
  const join = await requireJoin(context)
  const answer = await asRun(join, (client) => client.ask('joined.setOpen', { open }, vOpenness))
  const { label, team = 'its team' } = join.session
  await context.print(answer, `${label} in ${team}: ${openText(answer.open, answer.runId)}`)
}
