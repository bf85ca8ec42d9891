import { whoAnswered } from '../../components/work/LastAnswer'
import type { MemberId, Run } from '../../lib/room/records'
import {
  type AnswerDelivery,
  answerDetail,
  answerLocked,
  dropTrailingPrompts,
  failedNote,
  failText,
  isWaiting,
  rowRun,
  stepLine,
  stopStatusDetail,
  withoutAction,
  withoutName,
} from '../../lib/states'
import { runLabel } from '../../lib/words/format'
import { isOnOfflineMachine, isStopPending } from '../../lib/work/work'
import type { InboxEntry } from './inboxLayout'
import { leadRun, runName, type Viewer } from './rowRules'

/** A piece of a row's second line. */
export interface Piece {
  text: string
  look?: 'command' | 'muted' | 'failure'
  /** Read out when it appears. */
  isStatus?: boolean
}

export interface ReasonFacts {
  /** The run that speaks for the row now, if it isn't the usual one. */
  lead?: Run
  /** How far the answer to the row's approval has got. */
  delivery: AnswerDelivery
  /** The last lines of the previewed run's terminal. */
  tail?: string[]
  exitCode?: number
}

type Pieces = (Piece | string | false | undefined)[]

/** What a row waits on or is doing. */
export function reasonPieces(entry: InboxEntry, viewer: Viewer, facts: ReasonFacts): Piece[] {
  return reason(entry, viewer, facts).flatMap((piece) => {
    if (!piece) return []
    return typeof piece === 'string' ? { text: piece } : piece
  })
}

/** The run whose terminal the reason quotes: in Done the one that failed, else the one at work. */
export function previewedRun({ section, row }: InboxEntry): Run | undefined {
  const hasFailed = section === 'done' && row.state === 'failed'
  return hasFailed ? row.runs.find((run) => run.state === 'failed') : rowRun(section, row.runs)
}

function reason(entry: InboxEntry, viewer: Viewer, facts: ReasonFacts): Pieces {
  const { section, row } = entry
  const { delivery, lead = leadRun(row, viewer.me) } = facts
  const deliveryText = answerDetail(delivery)

  if (row.private) return ['Private run']
  if (lead && isStopPending(lead)) return [stopStatusDetail(lead)]
  if (answerLocked(delivery) && deliveryText) return [{ text: deliveryText, isStatus: true }]
  if (delivery === 'sending' && lead?.lastAnswer) {
    const machine = lead.machine?.name ?? 'the machine'
    return [...answerSentence(lead, viewer.me, 'it'), muted(`; waiting on ${machine}`)]
  }
  if ((section === 'needsYou' || section === 'offline') && lead && isWaiting(lead) && lead.prompt) {
    const retry = deliveryText && { ...failure(`${deliveryText} `), isStatus: true }
    return [retry, ...promptLine(entry, lead, viewer)]
  }
  if (section === 'needsYou') return ['Waiting for you']

  const others = row.waitingOn.filter(({ memberId }) => memberId !== viewer.me)
  if (others.length > 0) return [`Waiting on ${others.map(({ name }) => name).join(', ')}`]
  if (!lead) return []
  const previewed = previewedRun(entry)
  if (section !== 'done') return workLine(entry, previewed, lead, viewer.me, facts)
  return previewed ? failureLine(previewed, facts) : [runLabel(lead), onMachine(lead)]
}

function promptLine({ section, row }: InboxEntry, run: Run, viewer: Viewer): Pieces {
  const { driver, machine } = run
  const moreWaiting = section === 'needsYou' ? row.runs.filter(({ state }) => state === 'waiting').length - 1 : 0
  return [
    driver && driver.memberId !== viewer.me && muted(`Waiting on ${driver.name}: `),
    ...ask(run, section === 'needsYou'),
    moreWaiting > 0 && muted(`; ${moreWaiting} more waiting`),
    isOnOfflineMachine(run, viewer.offline) && muted(`; ${machine?.name} is offline, so an answer can't reach it`),
  ]
}

function ask(run: Run, isUnderItsName: boolean): Pieces {
  const { text = '', action } = run.prompt ?? {}
  if (!action) return [text]
  const asked = withoutAction(text, action)
  if (!isUnderItsName) return [`${asked || `${runLabel(run)} wants to run`} `, command(action)]
  const plain = withoutName(asked, runName(run))
  const isRunning = plain === '' || plain.toLowerCase() === 'wants to run'
  return isRunning ? [`Allow ${runName(run)} to run `, command(action), '?'] : [`${plain} `, command(action)]
}

function failureLine(run: Run, { tail = [], exitCode }: ReasonFacts): Pieces {
  const why = failText(run.failReason) ?? dropTrailingPrompts(tail).at(-1)?.trim()
  return [
    failure(`${runLabel(run)} failed`),
    onMachine(run),
    exitCode !== undefined && ` (exit ${exitCode})`,
    why && `: ${why}`,
  ]
}

function workLine({ row }: InboxEntry, working: Run | undefined, lead: Run, me: MemberId, facts: ReasonFacts): Pieces {
  const failed = failedNote(row.runs)
  const start = [runLabel(working ?? lead), onMachine(working ?? lead), failed && failure(`; ${failed}`)]
  const step = stepLine(facts.tail)
  if (step) return [...start, `: ${step}`]
  return working?.lastAnswer ? [...start, '; ', ...answerSentence(working, me, 'its request')] : start
}

function answerSentence({ lastAnswer }: Run, me: MemberId, unnamed: string): Pieces {
  if (!lastAnswer) return []
  return [`${whoAnswered(lastAnswer, me)} `, lastAnswer.action ? command(lastAnswer.action) : unnamed]
}

function onMachine({ machine }: Run): string | undefined {
  return machine && ` on ${machine.name}`
}

const command = (text: string): Piece => ({ text, look: 'command' })
const muted = (text: string): Piece => ({ text, look: 'muted' })
const failure = (text: string): Piece => ({ text, look: 'failure' })
