import { expect, it } from 'vitest'
import type { WholeRun } from '../../../lib/room/records'
import { aRun } from '../../../lib/room/testing'
import { chatItems } from './chatItems'
import { groupRuns } from './runGroups'

const agent = { agentId: 'atlas', name: 'Atlas' }
const REPORT = { artifactId: 'a', text: 'Shipped.\n', urls: [], hasData: false }

function sent(state: WholeRun['state'], a2a: object = {}, fields: object = {}): WholeRun {
  return aRun(state, { ...fields, a2a: { agent, artifacts: [], messages: [], ...a2a } }) as WholeRun
}

function given(state: WholeRun['state'], status: string, fields: object = {}): WholeRun {
  return aRun(state, { ...fields, given: { agent, delivery: { status }, messages: [{ text: 'Go' }] } }) as WholeRun
}

it('the runs of one conversation form one chat, in the place of the first and in the order they started', () => {
  const groups = groupRuns([
    sent('done', { conversationId: 'c' }, { runId: 'later', startedAt: 2 }),
    aRun('working', { runId: 'card' }) as WholeRun,
    sent('done', { conversationId: 'c' }, { runId: 'earlier', startedAt: 1 }),
    sent('done', { conversationId: 'c', agent: { agentId: 'echo' } }, { runId: 'of another agent' }),
    sent('done', {}, { runId: 'alone' }),
    given('unknown', 'waiting', { runId: 'given' }),
  ])
  const ids = groups.map((group) => (group.kind === 'card' ? group.run.runId : group.runs.map(({ runId }) => runId)))
  expect(ids).toEqual([['earlier', 'later'], 'card', ['of another agent'], ['alone'], ['given']])
})

// biome-ignore format: a case to a line
it.each<[string, WholeRun, object[]]>([
  ['a result that repeats the answer once', sent('done', { lastMessage: 'Shipped.', artifacts: [REPORT] }), [{ text: 'Shipped.', artifacts: [] }]],
  ['a refusal once', sent('failed', { messages: [{ text: 'Go', status: 'failed', error: 'No' }] }, { failReason: 'No' }), [{ kind: 'sent' }, { text: 'No', tone: 'warn' }]],
  ['a send without an answer', sent('unknown', { messages: [{ text: 'Go', status: 'unconfirmed' }] }), [{ sending: false }, { text: "This may not have reached Atlas. It wasn't sent again." }]],
  ['what a failed run left', sent('failed', { externalState: 'TASK_STATE_REJECTED', artifacts: [REPORT] }), [{ text: 'Atlas declined this task.' }, { text: '', artifacts: [REPORT] }]],
  ['a sign-in as no question', sent('waiting', { externalState: 'TASK_STATE_AUTH_REQUIRED' }), [{ kind: 'line', tone: 'warn' }]],
  ['nothing of a private run', sent('done', { lastMessage: 'Secret' }, { private: true }), [{ text: "From a private conversation you're not in." }]],
  ['a given run on its way', given('unknown', 'sending'), [{ sending: true }]],
  ['how far it got', given('unknown', 'sent'), [{ sending: false }, { text: 'Sent to its routine' }]],
  ['but only until it reports', given('working', 'seen'), [{ kind: 'sent' }]],
])('a chat shows %s', (_what, run, items) => {
  expect(groupRuns([run]).flatMap((group) => (group.kind === 'chat' ? chatItems(group.runs) : []))).toMatchObject(items)
})
