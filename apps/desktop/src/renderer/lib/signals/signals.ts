import type { Id } from '@varlo/backend/dataModel'
import type { NeedsRequest, NotifyAnswer, WheelRequest } from '../../../shared/notifySpec'
import type { ControlRequest, DrivenTerminal, InboxLists, InboxRow, MemberId, Run } from '../room/records'
import { answerLocked, answerState, isWaiting, withoutName } from '../states'
import { runLabel } from '../words/format'
import type { Cue } from './sound'

// When the room deserves a sound or a banner, and what a click on a banner does.

type NeedsBanner = NeedsRequest & { runId?: Id<'runs'> }

export interface Snapshot {
  /** The runs, and the teammates asking for control, that wait on the member, each under the key of its banner. */
  waiting: Map<string, NeedsBanner>
  zero: boolean
  /** The terminals that have come into the member's hands, each with the banner that announces it. */
  terminals: Map<string, WheelRequest>
}

export interface Changes {
  cues: Cue[]
  banners: (NeedsRequest | WheelRequest)[]
  dismiss: string[]
}

export type BannerAction =
  | { kind: 'ignore' }
  | { kind: 'openTerminal'; terminalId: Id<'terminals'> }
  | { kind: 'openMessage'; channelId: Id<'channels'>; messageId: Id<'messages'> }
  | { kind: 'openBrowser'; channelId: Id<'channels'>; browserVisit: string }
  | { kind: 'openPair'; pairId: Id<'pairs'> }
  | { kind: 'answer'; runId: Id<'runs'>; promptId: string }
  | { kind: 'openRun'; taskId?: Id<'tasks'>; terminalId?: Id<'terminals'> }

export function snapshot(
  inbox: InboxLists,
  terminals: DrivenTerminal[],
  requests: ControlRequest[],
  me: MemberId,
  now: number,
): Snapshot {
  const isMine = ({ driver }: Run) => driver?.memberId === me
  const waiting = inbox.needsYou.flatMap((row) =>
    row.runs.filter((run) => isWaiting(run) && isMine(run)).map((run) => needsBanner(row, run, now)),
  )
  return {
    waiting: new Map([...waiting, ...requests.map(requestBanner)].map((banner) => [banner.id, banner])),
    zero: inbox.needsYou.length === 0 && inbox.done.length === 0,
    // A terminal that is the member's from its start wasn't handed over.
    terminals: new Map(terminals.filter((one) => one.hasChangedHands).map((one) => [one.terminalId, wheelBanner(one)])),
  }
}

/** What was so already when the team opened is no news. */
export function changes(before: Snapshot | undefined, after: Snapshot): Changes {
  if (!before) return { cues: [], banners: [], dismiss: [] }
  const fresh = [...after.waiting.values()].filter(({ id }) => !before.waiting.has(id))
  const answered = [...before.waiting.values()].filter(({ id, canAllow }) => {
    const still = after.waiting.get(id)
    return !still || (canAllow && !still.canAllow)
  })
  const received = wheelsOf(after).filter(({ terminalId }) => !before.terminals.has(terminalId))
  const lost = wheelsOf(before).filter(({ terminalId }) => !after.terminals.get(terminalId))

  const cues: Cue[] = []
  if (fresh.length > 0) cues.push('needs')
  if (received.length > 0) cues.push('wheel')
  if (after.zero && !before.zero) cues.push('zero')
  const unannounced = received.filter((wheel) => fresh.every((needs) => needs.terminalId !== wheel.terminalId))
  return { cues, banners: [...fresh, ...unannounced], dismiss: [...answered, ...lost].map(({ id }) => id) }
}

/** The keys of the banners that are still true. */
export function liveKeys(now: Snapshot): string[] {
  return [...now.waiting.keys(), ...wheelsOf(now).map(({ id }) => id)]
}

/** Allow answers only the very approval that the banner showed, and only while that still waits. */
export function bannerAction(answer: NotifyAnswer, now: Snapshot | undefined, session: string): BannerAction {
  if (answer.session !== session) return { kind: 'ignore' }
  // The main process hands this session's own request back, but knows its ids only as texts.
  const request = answer.request as NotifyAnswer['request'] & RoomIds
  if (request.kind === 'wheel') return { kind: 'openTerminal', terminalId: request.terminalId }
  if (request.kind === 'message') {
    return { kind: 'openMessage', channelId: request.channelId, messageId: request.messageId }
  }
  if (request.kind === 'pair') return { kind: 'openPair', pairId: request.pairId }
  if (request.channelId) return { kind: 'openBrowser', channelId: request.channelId, browserVisit: request.id }
  const waiting = now?.waiting.get(request.id)
  const isSame = waiting?.runId === request.runId && waiting?.promptId === request.promptId
  if (answer.choice === 'allow' && request.canAllow && isSame && waiting?.runId && waiting.canAllow) {
    return { kind: 'answer', runId: waiting.runId, promptId: waiting.promptId ?? '' }
  }
  return { kind: 'openRun', taskId: request.taskId, terminalId: request.terminalId }
}

interface RoomIds {
  terminalId?: Id<'terminals'>
  taskId?: Id<'tasks'>
  channelId?: Id<'channels'>
  messageId?: Id<'messages'>
  pairId?: Id<'pairs'>
}

/** A banner's reason. Its title names the run already. */
export function reasonFor({ prompt }: Pick<Run, 'prompt'>, who: string): string {
  if (!prompt) return 'Waiting for you'
  const text = prompt.text.trim()
  const line = prompt.action && !text.includes(prompt.action) ? `${text} ${prompt.action}`.trim() : text
  return withoutName(line, who)
}

function needsBanner(row: InboxRow, run: Run, now: number): NeedsBanner {
  const { runId, prompt, terminalId } = run
  const who = runLabel(run)
  const text = reasonFor(run, who)
  const mayAllow = prompt?.kind === 'approval' && !prompt.hardToUndo && endsWithCommand(text, prompt.action)
  return {
    kind: 'needs',
    id: `${runId}:${prompt?.promptId || run.stateChangedAt}`,
    who,
    task: row.title,
    text,
    canAllow: mayAllow && !answerLocked(answerState(run, now)),
    runId,
    promptId: prompt?.promptId || undefined,
    taskId: row.taskId ?? run.taskId,
    terminalId,
  }
}

/** A call that shows no more than its tool's name doesn't, nor one whose command is lost in other words. */
function endsWithCommand(text: string, command?: string): boolean {
  return Boolean(command) && (text === command || text.endsWith(` ${command}`))
}

/** A click goes straight to the screen where it is answered, when there is one. */
function requestBanner({ requestId, from, title, ...asked }: ControlRequest): NeedsBanner {
  const words = { who: from.name, task: title, text: 'Wants control', canAllow: false }
  const banner = { kind: 'needs', id: `control:${requestId}`, ...words } as const
  if (asked.channelId !== undefined) return { ...banner, channelId: asked.channelId }
  const { runId, taskId, terminalId } = asked
  return {
    ...banner,
    runId,
    terminalId,
    taskId: terminalId ? undefined : taskId,
  }
}

function wheelBanner({ terminalId, title, machine }: DrivenTerminal): WheelRequest {
  return { kind: 'wheel', id: `wheel:${terminalId}`, terminal: title, machine: machine?.name, terminalId }
}

function wheelsOf({ terminals }: Snapshot): WheelRequest[] {
  return [...terminals.values()]
}
