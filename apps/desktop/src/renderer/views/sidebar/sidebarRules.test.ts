import { inRosterOrder } from '@varlo/backend/lib/rosterOrder'
import { expect, it } from 'vitest'
import type { ChannelId, Conversation, Member, RosterEntry } from '../../lib/room/records'
import { inSidebarOrder, showsConversation } from './conversationRules'
import { rosterHint, rosterLine } from './rosterWords'

const harness = (fields: object) => ({ kind: 'harness', name: 'codex', runs: 1, joined: 0, ...fields }) as RosterEntry
const agent = (fields: object) => ({ kind: 'agent', name: 'Quill', memberId: 'quill', ...fields }) as RosterEntry

it.each([
  ['read', {}, false, false],
  ['read, with all showing', {}, true, true],
  ['unread', { unread: 1 }, false, true],
  ['unread but muted', { unread: 1, notify: 'none' }, false, false],
  ['muted, with a mention', { unread: 1, mentions: 1, notify: 'none' }, false, true],
  ['closed, with a mention and all showing', { mentions: 1, closed: true }, true, false],
] as const)('lists a conversation only while it is live or open: %s', (_what, fields, showsAll, isListed) => {
  const conversation = { unread: 0, mentions: 0, notify: 'all', closed: undefined, ...fields } as const
  expect(showsConversation(conversation, false, showsAll)).toBe(isListed)
  expect(showsConversation(conversation, true, showsAll)).toBe(true)
})

it("puts the latest direct messages first and projects' channels last", () => {
  const channels = [
    { channelId: 'own', kind: 'channel' },
    { channelId: 'filed', kind: 'channel', projectId: 'ferry' },
    { channelId: 'loose', kind: 'private' },
    { channelId: 'direct', kind: 'direct' },
    { channelId: 'later', kind: 'direct' },
  ] as Conversation[]
  const [direct, later] = channels.filter(({ kind }) => kind === 'direct').map(({ channelId }) => channelId)
  const lastAt = new Map([direct, later].map((channelId, at) => [channelId as ChannelId, { lastAt: at }]))
  const ordered = inSidebarOrder(channels, channels.slice(0, 1), lastAt)
  expect(ordered.map(({ channelId }) => channelId)).toEqual(['later', 'direct', 'loose', 'own', 'filed'])
})

it('puts whoever waits at the top of the roster', () => {
  const entries = ['idle', 'done', 'waiting', 'working'].map((state) => agent({ state }))
  expect(inRosterOrder(entries).map(({ state }) => state)).toEqual(['waiting', 'working', 'done', 'idle'])
})

it.each([
  [agent({ state: 'idle' }), undefined],
  [agent({ state: 'idle', reach: 'checks_in' }), { word: 'Checks in on its own schedule' }],
  [agent({ state: 'waiting', line: 'which build' }), { word: 'Waiting:', detail: 'which build' }],
  [harness({ state: 'waiting' }), { word: 'Waiting' }],
  [harness({ state: 'waiting', runs: 12, inState: { runs: 5, joined: 0 } }), { word: 'Waiting:', detail: '5 runs' }],
  [harness({ state: 'working', runs: 3 }), { word: 'Working', detail: '3 runs' }],
  [harness({ state: 'unknown', joined: 1 }), { word: 'Live', detail: 'Joined by itself' }],
  [harness({ state: 'unknown', runs: 2, joined: 2 }), { word: 'Live', detail: '2 joined by themselves' }],
  [harness({ state: 'unknown', runs: 2, joined: 1 }), { word: 'Status unknown', detail: '2 runs, 1 joined' }],
  [harness({ state: 'unknown', name: 'shell' }), { word: 'Live' }],
])('words the roster entry %j', (entry, line) => {
  expect(rosterLine(entry)).toEqual(line)
})

it("tells in an agent's hint who answers for it", () => {
  const members = [{ memberId: 'quill', addedBy: { name: 'Ana' } }] as Member[]
  expect(rosterHint(agent({ state: 'failed', line: 'tests', reach: 'mcp_events' }), members)).toEqual([
    "Quill, added by Ana (limited to Ana's permissions). Wakes via MCP Events.",
    'Failed: tests',
  ])
})
