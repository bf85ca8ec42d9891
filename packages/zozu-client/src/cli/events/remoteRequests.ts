import { shouldAdvanceEventCursor } from '@varlo/protocol/mcp/remoteCursors'
import { usageError } from '../../errors'
import { printable } from '../../events/eventLine'
import { stateFileOption } from '../../events/selection'
import { openRemoteState } from '../../remoteEvents/remoteState'
import type { CommandContext } from '../context'
import { parsePositiveInt } from '../options'
import { formatRemoteEventLine } from './remoteLines'
import {
  type Endpoint,
  parseHttpUrl,
  parseJsonObjectArg,
  parsePositiveDuration,
  resolveRemoteMcpClient,
} from './remoteOptions'

interface PollOptions extends Endpoint {
  args?: string
  cursor?: string
  stateFile?: string
  maxAge?: string
  maxEvents?: string
  all?: boolean
  maxPages?: string
}

export async function discover(context: CommandContext, options: Endpoint): Promise<void> {
  const client = await resolveRemoteMcpClient(context, options)
  const found = await client.discover()
  const { serverInfo, protocolVersion = 'unknown', eventsSupported, eventsExtension } = found
  const server = [serverInfo?.name || client.url, serverInfo?.version].filter(Boolean).join(' ')
  const delivery = Array.isArray(eventsExtension?.delivery) ? eventsExtension.delivery.join(', ') : 'none'
  const support = eventsSupported ? 'supported' : 'not advertised'
  const lines = [`${server} (protocol ${protocolVersion})`, `MCP Events (${support}): delivery=${delivery}`]
  await context.print({ url: client.url, ...found }, textOf(lines))
}

export async function list(
  context: CommandContext,
  options: Endpoint & { cursor?: string; all?: boolean },
): Promise<void> {
  const client = await resolveRemoteMcpClient(context, options)
  let { events, nextCursor } = await client.listEvents(options.cursor)
  for (const used = new Set([options.cursor]); options.all && nextCursor && !used.has(nextCursor); ) {
    used.add(nextCursor)
    const page = await client.listEvents(nextCursor)
    events = [...events, ...page.events]
    nextCursor = page.nextCursor
  }
  if (options.all) nextCursor = undefined
  const rows = events.map(({ name, delivery = [], description }) => ({ name, modes: delivery.join(','), description }))
  const widest = (column: 'name' | 'modes') => Math.max(...rows.map((row) => row[column].length))
  const lines = rows.map(({ name, modes, description }) =>
    [name.padEnd(widest('name')), modes.padEnd(widest('modes')), ...(description ? [description] : [])].join('  '),
  )
  if (lines.length === 0) lines.push('(no events advertised)')
  if (nextCursor) lines.push(`(more events available; pass --cursor ${nextCursor} or --all)`)
  await context.print({ events, nextCursor }, textOf(lines))
}

export async function poll(context: CommandContext, name: string, options: PollOptions): Promise<void> {
  const stream = { name, arguments: parseJsonObjectArg(options.args, '--args') }
  const maxAgeMs = parsePositiveDuration(options.maxAge, '--max-age')
  const maxEvents = parsePositiveInt(options.maxEvents, '--max-events')
  const maxPages = parsePositiveInt(options.maxPages, '--max-pages')
  if (maxPages && !options.all) throw usageError('--max-pages requires --all.')
  const stateFile = stateFileOption(options.stateFile)
  const client = await resolveRemoteMcpClient(context, options)
  const { start, savedCursor, save } = await openRemoteState(stateFile, client.url, stream, options.cursor)

  const asked = { ...stream, cursor: start.cursor, maxAgeMs, maxEvents }
  const result = await (options.all ? client.pollAll(asked, maxPages) : client.poll(asked))
  const { cursor, hasMore, truncated } = result
  const events = result.events.filter(({ eventId }) => !start.seen.has(eventId))
  const count = `${events.length} ${events.length === 1 ? 'event' : 'events'}`
  const summary = `(${count}; cursor ${cursor}; hasMore=${hasMore}; truncated=${truncated})`
  await context.print({ ...result, events }, textOf([...events.map((event) => formatRemoteEventLine(event)), summary]))

  for (const { eventId } of result.events) start.seen.add(eventId)
  const wasMoved = options.cursor !== undefined && cursor !== savedCursor
  const isKept = cursor !== null && (wasMoved || shouldAdvanceEventCursor(start.cursor, cursor))
  await save(() => (isKept ? { ...start, cursor } : start))
}

export async function unsubscribe(
  context: CommandContext,
  typed: string,
  options: Endpoint & { callbackUrl: string; args?: string },
) {
  const name = typed.trim()
  if (!name) throw usageError('Event name for events unsubscribe must be non-empty.')
  const callbackUrl = parseHttpUrl(options.callbackUrl.trim(), '--callback-url')
  const stream = { name, arguments: parseJsonObjectArg(options.args, '--args') }
  const client = await resolveRemoteMcpClient(context, options)
  const result = await client.unsubscribe(stream, callbackUrl)
  const outcome = result.unsubscribed === false ? 'No active subscription found for' : 'Unsubscribed from'
  await context.print({ url: client.url, name, callbackUrl, ...result }, `${outcome} ${name} (${callbackUrl})`)
}

function textOf(lines: string[]): string {
  return lines.map(printable).join('\n')
}
