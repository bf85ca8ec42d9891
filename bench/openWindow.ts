import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { FunctionReference } from 'convex/server'
import type { Value } from 'convex/values'

export const FEW = 4

type WindowQuery = [FunctionReference<'query'>, Record<string, Value>]

export interface OpenChannel {
  /** All that the sidebar has. */
  channelIds: Id<'channels'>[]
  channelId: Id<'channels'>
  /** When it was opened. */
  newestSeq: number
}

/** What a window holds with a channel open and the people panel beside it, besides `newsQuery`. */
export function windowQueries({ channelIds, channelId, newestSeq }: OpenChannel): WindowQuery[] {
  return [
    ...[api.teams.mine, api.teams.members, api.teams.settings, api.teams.roster, api.members.presence].map(plain),
    ...[api.machines.linked, api.inbox.get, api.terminals.driven, api.runs.unfiledCount, api.projects.list].map(plain),
    ...[api.channels.conversations, api.channels.unread, api.calls.live, api.members.vell].map(plain),
    ...[api.messages.addressed, api.runs.wheelRequests].map(plain),
    ...channelIds.map((channelId): WindowQuery => [api.channels.unread, { channelIds: [channelId] }]),
    [api.pairs.listPage, { paginationOpts: { numItems: 50, cursor: null } }],
    [api.messages.span, { channelId, upTo: newestSeq, limit: 50 }],
    [api.channels.whoIsTyping, { channelId }],
    [api.calls.list, { channelId }],
    [api.browsers.list, { channelId }],
  ]
}

/** What an open channel waits for. Once it is full, the window asks for what comes after it. */
export function newsQuery(channelId: Id<'channels'>, after: number) {
  return [api.messages.span, { channelId, after, limit: FEW }] as const
}

function plain(query: FunctionReference<'query'>): WindowQuery {
  return [query, {}]
}
