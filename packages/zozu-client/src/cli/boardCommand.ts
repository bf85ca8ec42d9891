import { resolve } from 'node:path'
import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import type { Command } from 'commander'
import { v } from 'convex/values'
import type { BridgeOptions } from '../board/run'
import { syncLine, taskSyncLine } from '../board/syncEvents'
import { teamArg, type ZozuClient } from '../client/zozuClient'
import { usageError } from '../errors'
import { printable } from '../events/eventLine'
import type { CommandContext } from './context'
import { numberOption, TEAM_ID_HELP } from './options'

const ANSWER_WAIT_MS = 30_000
const MAX_ATTACHMENT_MB = 50
const EMPTY_PAIR = '--board-url, --board-channel and --channel must not be empty.'
const BAD_LIMIT = '--max-attachment-mb must be a number between 0 and 50.'

interface Options {
  boardUrl: string
  boardChannel: string
  channel: string
  boardToken?: string
  mention?: string
  tasks?: boolean
  project?: string
  stateFile?: string
  maxAttachmentMb?: string
  teamId?: string
}

export function addBoardCommand(program: Command, context: CommandContext): void {
  program
    .command('bridge-board')
    .description(
      'Bidirectionally sync a Vercel Board channel with an Varlo Roda channel in real time ' +
        '(zero polling: Board /events long-poll <-> Varlo Roda Convex WebSocket).',
    )
    .requiredOption(
      '--board-url <url>',
      'Vercel Board HTTP base URL (e.g. http://127.0.0.1:4100 or https://.../api/board)',
    )
    .requiredOption('--board-channel <name>', 'Vercel Board channel path (e.g. dev)')
    .requiredOption('--channel <channelId>', 'Varlo Roda channelId to bridge')
    .option('--board-token <token>', 'Bearer token for Vercel Board (defaults to BOARD_TOKEN env)')
    .option('--mention <memberId>', 'Varlo Roda memberId to <@memberId>-mention on inbound Board posts')
    .option('--tasks', 'also bidirectionally sync Vercel Board tasks with Varlo Roda tasks (including DAG needs)')
    .option('--project <projectId>', 'with --tasks, scope synced Varlo Roda tasks to this projectId')
    .option('--state-file <path>', 'JSON file to persist Board cursor and bridged message state across restarts')
    .option(
      '--max-attachment-mb <mb>',
      'maximum size in MB per bridged attachment (default 20; pass 0 to disable attachment transfer)',
    )
    .option('--team-id <teamId>', TEAM_ID_HELP)
    .action(async (options: Options) => {
      const settings = readOptions(options, context)
      const client = await context.makeClient()
      const { bridgeBoardAndZozu } = await import('../board/boardSync')
      const { signal, cleanup } = context.makeStopSignal()
      try {
        await checkMention(client, settings)
        await bridgeBoardAndZozu(client, { ...settings, ...printing(context), signal })
      } finally {
        cleanup()
        await client.close()
      }
    })
}

function readOptions(options: Options, { env, cwd }: CommandContext): BridgeOptions {
  const { boardUrl, boardChannel, channel } = options
  if (![boardUrl, boardChannel, channel].every((text) => text.trim())) throw usageError(EMPTY_PAIR)
  if (options.project !== undefined && !options.tasks) throw usageError('--project requires --tasks.')
  const megabytes = numberOption(options.maxAttachmentMb, BAD_LIMIT)
  if (megabytes !== undefined && (megabytes < 0 || megabytes > MAX_ATTACHMENT_MB)) throw usageError(BAD_LIMIT)
  return {
    boardUrl,
    boardChannel,
    boardToken: (options.boardToken ?? env.BOARD_TOKEN) || undefined,
    varloChannelId: channel,
    mentionMemberId: options.mention,
    syncTasks: options.tasks,
    projectId: options.project || undefined,
    stateFile: options.stateFile && resolve(cwd, options.stateFile),
    maxAttachmentBytes: megabytes && Math.floor(megabytes * 1024 * 1024),
    teamId: options.teamId || undefined,
  }
}

/** A mistyped one would stand in every post, and reach nobody. */
async function checkMention(client: ZozuClient, { mentionMemberId, teamId }: BridgeOptions): Promise<void> {
  if (!mentionMemberId) return
  const shape = v.array(v.object({ memberId: v.string() }))
  const members = await client.ask('teams.members', teamArg(teamId), shape, AbortSignal.timeout(ANSWER_WAIT_MS))
  if (members.some(({ memberId }) => memberId === mentionMemberId)) return
  throw usageError(`The team has no member "${mentionMemberId}" to --mention. \`varlo teams members\` lists their ids.`)
}

function printing({ print, out, err, json }: CommandContext): Partial<BridgeOptions> {
  return {
    onReady: (ready) => void (json() && out(jsonLine({ type: 'ready', ...ready, at: new Date().toISOString() }))),
    onSync: (event) => void print({ type: 'synced', ...event }, printable(syncLine(event))),
    onTaskSync: (event) => void print({ type: 'task_synced', ...event }, printable(taskSyncLine(event))),
    onError: (error) => void err(`bridge-board: ${printable(messageOf(error))}\n`),
    onNote: (text) => void err(`bridge-board: ${printable(text)}\n`),
  }
}
