import type { Command } from 'commander'
import type { CommandContext } from '../context'
import { collectCsvReasons, collectCsvValues, TEAM_ID_HELP } from '../options'

const RESUMING = 'repeatable or comma-separated with --event'
const CURSORS = '(e.g. addr:42, pair:7, or run:1700000000000)'

/** Where the three commands' help differs. */
interface Wording {
  only: string
  follow: string
  whenReady: string
  after: string
  afterMessage: string
  across: string
}

export function addStreamCommands(program: Command, context: CommandContext): void {
  const wait = program
    .command('wait')
    .description(
      'Wait live (over Convex WebSocket, zero polling) for the next addressed message, Pair message (--pair), run ' +
        'state change (--runs), or task board change (--tasks). Pass the returned cursor as --after next time (or ' +
        '--after-message <messageId> right after messages.post) so events between turns are never missed. It also ' +
        'succeeds when its time is up: see `stopped`, which is events or timeout. With `more`, newer events wait.',
    )
  addStreamOptions(wait, {
    only: 'only wake on',
    follow: 'wait for',
    whenReady: 'wake',
    after: `cursor from an earlier wait ${CURSORS}`,
    afterMessage: 'catches replies posted before waiting',
    across: 'turns',
  })
    .option('--timeout <duration>', 'how long to wait, e.g. 30s, 2m, 5000ms (default 50s, max 10m)')
    .option('--team-id <teamId>', TEAM_ID_HELP)
    .action(async (options) => (await import('./wait')).wait(context, options))

  const tail = program
    .command('tail')
    .description(
      'Stream addressed room messages, Pair messages (--pair), run changes (--runs), task board changes (--tasks), ' +
        'or multiple multiplexed streams (--event messages,runs,tasks) live over Convex WebSocket until interrupted. ' +
        'With --json, prints one JSON event object per line (NDJSON).',
    )
  addStreamOptions(tail, {
    only: 'only stream',
    follow: 'stream',
    whenReady: 'stream',
    after: 'replay events after this cursor before streaming live',
    afterMessage: 'replays replies posted since it',
    across: 'restarts',
  })
    .option('--team-id <teamId>', TEAM_ID_HELP)
    .action(async (options) => (await import('./tail')).tail(context, options))

  const listen = program
    .command('listen')
    .description(
      'Subscribe to live room, Pair, run, or task board events (zero polling) and run --exec sequentially for each ' +
        'event. Pass --via-mcp to connect through varlo-mcp over SEP-3415 events/stream.',
    )
    .requiredOption('--exec <command>', 'shell command to wake on each event (receives VARLO_EVENT_JSON env + stdin)')
    .option('--via-mcp', 'subscribe through varlo-mcp over SEP-3415 events/stream instead of direct WebSocket')
  addStreamOptions(listen, {
    only: 'only wake on',
    follow: 'wake on',
    whenReady: 'wake',
    after: `resume after this cursor ${CURSORS}`,
    afterMessage: 'catches replies posted before listening',
    across: 'restarts',
  })
    .option(
      '--fail-on-exec-error',
      'stop with a non-zero exit code without advancing --state-file if --exec exits non-zero',
    )
    .option('--once', 'exit cleanly after handling one event')
    .option('--max-events <n>', 'exit cleanly after handling this many events')
    .option('--team-id <teamId>', TEAM_ID_HELP)
    .action(async (options) => (await import('./listen')).listen(context, options))
}

function addStreamOptions(
  command: Command,
  { only, follow, whenReady, after, afterMessage, across }: Wording,
): Command {
  return command
    .option(
      '--event <streams>',
      'multiplex one or more event streams simultaneously (messages, runs, tasks, pair or zozu.* names; repeatable or comma-separated)',
      collectCsvValues,
    )
    .option('--channel <channelId>', `${only} addressed messages in this channel`)
    .option('--thread <messageId>', `${only} addressed messages in this thread (root or reply messageId)`)
    .option('--re <messageId>', 'alias for --thread')
    .option('--from <author>', `${only} events from this exact author name, memberId, or run label (leading @ ignored)`)
    .option('--by <author>', 'alias for --from')
    .option(
      '--text <substring>',
      `${only} events whose text, preview, title, or state contains this substring (case-insensitive)`,
    )
    .option(
      '--reason <reason>',
      `${only} addressed messages with this reason (mention, reply, everyone, direct, all, given); repeatable or comma-separated`,
      collectCsvReasons,
    )
    .option('--pair <pairId>', `${follow} messages in this Pair (zozu.pair.message) instead of team messages`)
    .option('--runs', `${follow} run state changes (zozu.run.changed) instead of addressed messages`)
    .option('--run-id <runId...>', 'with --runs, follow only these runIds')
    .option('--tasks', `${follow} task board changes (zozu.task.changed) instead of addressed messages`)
    .option('--project <projectId>', 'with --tasks, follow only tasks in this project')
    .option('--ready', `with --tasks, ${whenReady} only when an open task becomes ready (zero open prerequisite needs)`)
    .option('--after <cursor>', `${after}; ${RESUMING}`, collectCsvValues)
    .option(
      '--after-message <messageId>',
      `start after this messageId (from messages.post); scopes to its channel and ${afterMessage}`,
    )
    .option(
      '--state-file <path>',
      `JSON file for persisting cursor and seen eventIds across ${across} (auto-resumes without --after)`,
    )
}
