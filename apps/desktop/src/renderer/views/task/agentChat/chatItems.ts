import { isInFlight } from '../../../components/work/a2a/a2aWords'
import type { A2aRunRecord, Artifact, GivenRun } from '../../../lib/room/records'
import type { AgentRun } from './runGroups'

type Line = { kind: 'line'; text: string; tone: 'info' | 'warn' | 'working' }
type Sent = { kind: 'sent'; text: string; by: A2aRunRecord['messages'][number]['by']; sending: boolean }
type Answer = { kind: 'answer'; text: string; artifacts: Artifact[]; asking: boolean }

export type ChatItem = (Line | Sent | Answer) & { key: string; run: AgentRun; at: number }

/** Run by run: what was sent, how far that got, and how the run stands. */
export function chatItems(runs: readonly AgentRun[]): ChatItem[] {
  return runs.flatMap((run) => [...sentItems(run), ...deliveryItems(run), ...closingItems(run)])
}

export function deliveryLine({ delivery }: GivenRun): Line | undefined {
  switch (delivery?.status) {
    case 'sent':
      return info('Sent to its routine')
    case 'failed':
      return warn(`Failed: ${delivery.reason ?? "its routine didn't take it."}`)
    case 'waiting':
      return info('Waiting for it to check in')
    case 'seen':
      return info('Seen')
    default:
      return undefined
  }
}

function sentItems(run: AgentRun): ChatItem[] {
  const { name } = run.a2a.agent
  return run.a2a.messages.flatMap(({ text, at, status, error, by }, index) => {
    const key = `${run.runId}:sent:${index}`
    const items: ChatItem[] = text.trim() ? [{ kind: 'sent', key, run, at, text, by, sending: isInFlight(status) }] : []
    const about = { key: `${key}:${status}`, run, at }
    if (status === 'failed' && error && error !== run.failReason) {
      items.push({ ...about, ...warn(`${name} didn't take this message: ${error}`) })
    }
    if (status === 'unconfirmed')
      items.push({ ...about, ...info(`This may not have reached ${name}. It wasn't sent again.`) })
    return items
  })
}

function deliveryItems(run: AgentRun): ChatItem[] {
  const line = run.given && deliveryLine(run.given)
  if (!line || (run.state !== 'unknown' && line.tone !== 'warn')) return []
  return [{ ...line, key: `${run.runId}:delivery`, run, at: run.stateChangedAt }]
}

function closingItems(run: AgentRun): ChatItem[] {
  const { runId, a2a, state } = run
  const about = { run, at: a2a.statusAt ?? a2a.observedAt ?? run.endedAt ?? run.stateChangedAt }
  if (run.private) return [{ ...about, key: `${runId}:private`, ...info("From a private conversation you're not in.") }]
  const said = a2a.lastMessage?.trim() ?? ''
  const results = a2a.artifacts.filter(
    ({ urls, hasData, text }) => urls.length > 0 || hasData || !said || text?.trim() !== said,
  )
  const closing = closingOf(run, said, results)
  const items = closing
    ? [{ ...about, ...closing, key: `${runId}:${closing.kind === 'answer' ? 'answer' : 'end'}` }]
    : []
  const hasLeftovers = (state === 'failed' || state === 'stopped') && results.length > 0
  return hasLeftovers ? [...items, { ...about, ...answer('', results), key: `${runId}:results` }] : items
}

function closingOf(run: AgentRun, said: string, results: Artifact[]): Line | Answer | undefined {
  const { agent, externalState, cancel } = run.a2a
  const { name } = agent
  switch (run.state) {
    case 'done':
      return said || results.length > 0 ? answer(said, results) : info(`${name} finished without a message.`)
    case 'waiting':
      if (externalState === 'TASK_STATE_AUTH_REQUIRED')
        return warn(run.prompt?.text || `${name} requires sign-in at its gateway.`)
      return { ...answer(said || run.prompt?.text || `${name} needs your reply.`, results), asking: true }
    case 'working':
      return said ? { kind: 'line', text: said, tone: 'working' } : undefined
    case 'failed':
      return warn(failureWords(run, said))
    case 'stopped':
      if (run.given) return info(`Stopped. ${name} can no longer report.`)
      return info(cancel ? `${name} stopped.` : `${name} stopped this work.`)
    default:
      return run.failReason ? warn(run.failReason) : undefined
  }
}

function failureWords({ given, failReason, a2a: { agent, externalState } }: AgentRun, said: string): string {
  const { name } = agent
  if (given || externalState === 'TASK_STATE_FAILED') {
    const reason = given ? failReason : said
    return reason ? `${name} couldn't finish: ${reason}` : `${name} reported that the task failed.`
  }
  if (externalState === 'TASK_STATE_REJECTED') return said ? `${name} declined: ${said}` : `${name} declined this task.`
  return failReason ?? `${name} rejected the request.`
}

const info = (text: string): Line => ({ kind: 'line', text, tone: 'info' })
const warn = (text: string): Line => ({ kind: 'line', text, tone: 'warn' })
const answer = (text: string, artifacts: Artifact[]): Answer => ({ kind: 'answer', text, artifacts, asking: false })
