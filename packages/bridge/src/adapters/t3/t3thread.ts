/*
 * Converts T3 Code's items into the thread items that the room shows. Items of withdrawn turns are
 * dropped first, then each remaining one is tried as a message, plan or file item, as a tool, as a
 * request and last as a notice; a type that none of them knows yields nothing. Lookups into the
 * rest of the thread come from a context built beforehand from the projection. Long texts are
 * shortened on the way by a cutter made for each item, which is how the result can say that
 * something was cut.
 */
import { byOrder, THREAD_ITEM_LIMITS as LIMITS, type ThreadItem } from '@varlo/protocol'
import type { T3Item, T3Projection, T3Question, T3Request } from './records'

const TITLE_LENGTH = 300
/**
 * For single lines such as paths and plan steps. They are sliced without the cutter, so shortening
 * them doesn't mark the item as cut.
 */
const LINE_LENGTH = 500

/** What an item's conversion must know of the rest of its thread. */
export type ThreadContext = {
  /** By run id, its status. */
  runs: Map<string, string | undefined>
  /**
   * By request id, the record from which the outcome of an approval or a question is read.
   */
  requests: Map<string, T3Request>
  /** By checkpoint id, the turn that it closes. */
  checkpoints: Map<string, number | undefined>
}

/**
 * What depends on an item's type. `normalizeItem` adds the id, the order and the other common
 * fields.
 */
type Fields = Omit<ThreadItem, 'itemId' | 'order'>

/**
 * Without a projection all three maps are empty: no item is hidden and no request has a recorded
 * outcome.
 */
export function newThreadContext(projection?: T3Projection): ThreadContext {
  return {
    runs: new Map(projection?.runs.map(({ id, status }) => [id, status])),
    requests: new Map(projection?.runtimeRequests.map((request) => [request.id, request])),
    checkpoints: new Map(projection?.checkpoints.map(({ id, appRunOrdinal }) => [id, appRunOrdinal])),
  }
}

/**
 * An empty visible list counts as an answer and gives no items. Only a missing one falls back to
 * `turnItems`.
 */
export function ownItems({ visibleTurnItems, turnItems }: T3Projection): T3Item[] {
  return visibleTurnItems ?? turnItems
}

/** Those that the room shows, oldest first. */
export function shownItems(items: T3Item[], context: ThreadContext): ThreadItem[] {
  // Both a hidden item (false) and an unconverted one (undefined) become an empty list, which
  // `flatMap` removes. The sort works on that new array, so `items` keeps its order.
  return items.flatMap((item) => (isVisible(item, context) && normalizeItem(item, context)) || []).sort(byOrder)
}

/**
 * An item with no run, or with a run that the context doesn't know, is visible. A cancelled run
 * hides only its queued message; its other items stay.
 */
export function isVisible({ runId = '', type, inputIntent }: T3Item, { runs }: ThreadContext): boolean {
  const status = runs.get(runId)
  return (
    status !== 'rolled_back' && !(type === 'user_message' && inputIntent === 'queued_turn' && status === 'cancelled')
  )
}

/** Nothing for an item of a type that the room doesn't show. */
export function normalizeItem(item: T3Item, context: ThreadContext): ThreadItem | undefined {
  const cutter = new Cutter()
  // Must come before `cutter.hasCut` is read below, since this call is what sets it.
  const fields = fieldsOf(item, context, cutter)
  if (!fields) return undefined
  const converted: ThreadItem = {
    itemId: item.id,
    order: item.ordinal ?? 0,
    turnRef: item.runId || undefined,
    status: item.status || undefined,
    at: timeOf(item.startedAt) ?? timeOf(item.updatedAt),
    ...fields,
    cut: cutter.hasCut || undefined,
  }
  // The round trip through JSON drops the keys whose value is undefined, at every depth.
  return JSON.parse(JSON.stringify(converted))
}

/**
 * One line for each question: "Which?" with options a and b becomes "Which? (a / b)". No questions
 * give an empty string, which `requestOf` replaces.
 */
export function questionsText(questions: T3Question[]): string {
  const line = ({ question = '', options }: T3Question) =>
    options.length > 0 ? `${question} (${options.map(({ label }) => label).join(' / ')})` : question
  return questions.map(line).join('\n')
}

/**
 * An empty reason or prompt is passed over like a missing one. With neither, the kind
 * "file-change" gives "The agent asks to file change."
 */
export function approvalText(item: T3Item | undefined, kind = 'act'): string {
  return item?.reason || item?.prompt || `The agent asks to ${kind.replace('-', ' ')}.`
}

/** Remembers whether it took anything away. */
class Cutter {
  hasCut = false

  /**
   * Keeps the start. A text of exactly the limit isn't cut, and undefined passes through. Once
   * `hasCut` is true, later short texts don't reset it.
   */
  head(text: string | undefined, limit: number = LIMITS.text): string | undefined {
    this.hasCut ||= text !== undefined && text.length > limit
    return text?.slice(0, limit)
  }

  /**
   * Keeps the end, so the last lines of a long output are the ones that remain.
   */
  tail(text: string | undefined): string | undefined {
    this.hasCut ||= text !== undefined && text.length > LIMITS.output
    return text?.slice(-LIMITS.output)
  }
}

function fieldsOf(item: T3Item, context: ThreadContext, cutter: Cutter): Fields | undefined {
  const streaming = item.streaming || undefined
  switch (item.type) {
    case 'user_message':
    case 'assistant_message':
      return {
        kind: 'message',
        role: item.type === 'user_message' ? 'user' : 'assistant',
        messageRef: item.messageId?.slice(0, 200),
        text: cutter.head(item.text ?? ''),
        streaming,
        attachments: attachmentsOf(item),
      }
    case 'reasoning':
      return { kind: 'reasoning', text: cutter.head(item.text ?? ''), streaming }
    case 'proposed_plan':
      return { kind: 'plan', text: cutter.head(item.markdown ?? ''), streaming }
    case 'todo_list':
      return {
        kind: 'plan',
        steps: item.steps
          .slice(0, LIMITS.list)
          .map(({ text = '', status = '' }) => ({ text: text.slice(0, LINE_LENGTH), status })),
        text: cutter.head(item.explanation || undefined),
      }
    case 'file_change':
      return {
        kind: 'file_change',
        title: (item.fileName ?? item.title ?? 'a file').slice(0, LINE_LENGTH),
        additions: item.additions,
        deletions: item.deletions,
        diff: cutter.head(item.diffStr, LIMITS.diff),
      }
    case 'checkpoint':
      // `turn` is left out if the context doesn't know the checkpoint.
      return {
        kind: 'checkpoint',
        turn: context.checkpoints.get(item.checkpointId ?? ''),
        files: item.files.slice(0, LIMITS.list).map(({ path = '', additions = 0, deletions = 0 }) => ({
          path: path.slice(0, LINE_LENGTH),
          additions,
          deletions,
        })),
      }
  }
  const tool = toolOf(item)
  if (tool) {
    const input = cutter.head(tool.input, LIMITS.input)
    // The keys after the spread replace the uncut ones from `toolOf`. A command without a title
    // uses its input as one, so 400 characters of input leave a title of 300 and mark the item as
    // cut.
    return {
      kind: 'tool',
      ...tool,
      input,
      title: cutter.head(tool.title, TITLE_LENGTH),
      output: cutter.tail(tool.output),
    }
  }
  const request = requestOf(item, context.requests.get(item.requestId ?? ''))
  if (request) {
    return {
      kind: 'request',
      ...request,
      text: cutter.head(request.text),
      input: cutter.head(request.input, LIMITS.input),
    }
  }
  // Undefined means that the type is unknown. An empty string is still a notice, hence no check
  // for truthiness.
  const text = cutter.head(noticeOf(item))
  return text === undefined ? undefined : { kind: 'notice', tone: item.type === 'error' ? 'error' : 'info', text }
}

/** Only names and kinds: T3 Code's links to them are credentials. */
function attachmentsOf({ attachments }: T3Item): Fields['attachments'] {
  if (attachments.length === 0) return undefined
  return attachments.slice(0, LIMITS.list).map(({ name = 'attachment', type, sizeBytes }) => ({
    name: name.slice(0, 255),
    kind: type === 'image' ? 'image' : 'file',
    size: sizeBytes,
  }))
}

function toolOf(item: T3Item): Partial<Fields> | undefined {
  const { title, exitCode, pattern, results } = item
  const hasFailed = item.status === 'failed'
  switch (item.type) {
    case 'command_execution': {
      const input = asText(item.input) ?? ''
      // Any one sign is enough: the output, the status or a non-zero exit code. `|| undefined`
      // leaves the key out for a success, while an exit code of 0 is still reported.
      const failed = item.outputIndicatesFailure || hasFailed || Boolean(exitCode) || undefined
      return { tool: 'command', title: title ?? input, input, output: asText(item.output), exitCode, failed }
    }
    case 'file_search':
      return {
        tool: 'search',
        title: title ?? (pattern ? `Search for ${pattern}` : 'Search files'),
        output: results.map(({ fileName, line }) => (line ? `${fileName}:${line}` : fileName)).join('\n') || undefined,
      }
    case 'web_search':
      return {
        tool: 'web',
        title: title ?? `Search the web for ${item.patterns.join(', ')}`,
        output: results.map((result) => [result.title, result.url].filter(Boolean).join(' ')).join('\n') || undefined,
      }
    case 'dynamic_tool':
      return {
        tool: 'tool',
        title: item.toolName ?? title ?? 'Tool',
        input: asText(item.input),
        output: asText(item.output),
        failed: hasFailed || undefined,
      }
    case 'subagent':
      // Progress stands in as output until there is a result.
      return { tool: 'subagent', title: title ?? 'Subagent', input: item.prompt, output: item.result ?? item.progress }
  }
}

/**
 * No outcome means that the request is still open. Approvals and questions take theirs from the
 * context's record, secrets and links from the item's own status.
 */
function requestOf(item: T3Item, request: T3Request | undefined): Partial<Fields> | undefined {
  const ended = (status?: string) => (status === 'pending' ? undefined : status)
  switch (item.type) {
    case 'approval_request':
      return {
        request: 'approval',
        text: approvalText(item, item.requestKind),
        input: item.prompt,
        outcome: request?.decision ?? ended(request?.status),
      }
    case 'user_input_request':
      return {
        request: 'question',
        text: questionsText(item.questions) || 'The agent asked a question.',
        outcome: request?.answers ? 'answered' : ended(request?.status),
      }
    case 'secret_request':
      return {
        request: 'secret',
        text: [item.label || 'A secret', item.reason].filter(Boolean).join(': '),
        outcome: ended(item.secretStatus),
      }
    case 'link_request':
      return {
        request: 'link',
        text: item.reason || 'Link another machine to T3 Code.',
        outcome: ended(item.linkStatus),
      }
  }
}

function noticeOf(item: T3Item): string | undefined {
  switch (item.type) {
    case 'run_interrupt_request':
    case 'run_interrupt_result':
    case 'system_notice':
      return item.message ?? ''
    case 'error':
      return item.failure.message ?? 'The agent stopped with an error.'
    case 'compaction':
      return "T3 Code compacted the conversation to fit the model's context."
    case 'handoff':
      return `The thread went on with ${item.toModel || 'another model'}.`
    case 'notification':
      return item.summary ?? item.detail ?? ''
  }
}

/**
 * Strings pass unquoted and undefined stays undefined; everything else becomes JSON, so ['ls']
 * reads ["ls"] and null reads "null".
 */
function asText(value: unknown): string | undefined {
  return value === undefined || typeof value === 'string' ? value : JSON.stringify(value)
}

/**
 * Milliseconds since the epoch. A missing or unreadable time parses to NaN and is left out.
 */
function timeOf(text = ''): number | undefined {
  const time = Date.parse(text)
  return Number.isNaN(time) ? undefined : time
}
