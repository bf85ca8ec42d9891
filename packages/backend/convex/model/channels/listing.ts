import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { byName } from '../../lib/nameOrder'
import { type MemberRef, memberReader, type ReadMember } from '../members/memberRefs'
import { getTeam } from '../teams/teams'
import { directMessagesOf, memberIdsIn, privateChannelsOf, teamChannels } from './access'
import { withinTeamLimit } from './callQuality'
import { type DirectRun, showDirectRuns } from './directRuns'
import { getHead } from './heads'
import { defaultLevel } from './readStates'
import type { CallQuality, NotifyLevel } from './tables'
import { type Allowance, countMentions, countUnread, newAllowance } from './unread'

const MAX_READ_STATES = 4_000

export interface Channel {
  channelId: Id<'channels'>
  kind: Doc<'channels'>['kind']
  name: string
  projectId?: Id<'projects'>
  createdBy: Id<'members'>
  readSeq: number
  lastSeq: number
  unread: number
  mentions: number
  notify: NotifyLevel
  closed?: boolean
  members?: MemberRef[]
  runs?: DirectRun[]
  callQuality: CallQuality
  callQualityChosen: CallQuality
}

interface Listing {
  viewer: Doc<'members'>
  team: Doc<'teams'>
  readStates: Map<Id<'channels'>, Doc<'readStates'>>
  readMember: ReadMember
  allowance: Allowance
}

type Headed = { channel: Doc<'channels'>; head: Doc<'channelHeads'> }

export async function listChannels(ctx: QueryCtx, viewer: Doc<'members'>): Promise<Channel[]> {
  const readStates = await ctx.db
    .query('readStates')
    .withIndex('by_member_channel', (q) => q.eq('memberId', viewer._id))
    .take(MAX_READ_STATES)
  const listing: Listing = {
    viewer,
    team: await getTeam(ctx, viewer.teamId),
    readStates: new Map(readStates.map((state) => [state.channelId, state])),
    readMember: memberReader(ctx),
    allowance: newAllowance(),
  }
  const channels = [
    ...(await teamChannels(ctx, viewer.teamId)),
    ...(await privateChannelsOf(ctx, viewer._id)),
    ...(await directMessagesOf(ctx, viewer._id)),
  ]
  const headed = await Promise.all(
    channels.map(async (channel) => ({ channel, head: await getHead(ctx, channel._id) })),
  )
  const rows: Channel[] = []
  // One after another, since they share the allowance.
  for (const entry of headed.sort(inListOrder)) rows.push(await showChannel(ctx, listing, entry))
  return rows
}

export async function membersIn(ctx: QueryCtx, channelId: Id<'channels'>, readMember = memberReader(ctx)) {
  return Promise.all((await memberIdsIn(ctx, channelId)).map(readMember))
}

export async function nameFor(ctx: QueryCtx, viewer: Doc<'members'>, channel: Doc<'channels'>, readMember: ReadMember) {
  return channel.name ?? directName(channel, await membersIn(ctx, channel._id, readMember), viewer)
}

/** Channels by name, then direct messages with the latest first. */
function inListOrder(a: Headed, b: Headed): number {
  const [first, second] = [a.channel.nameKey, b.channel.nameKey]
  if (first === undefined) return second === undefined ? b.head.lastAt - a.head.lastAt : 1
  return second === undefined ? -1 : byName(first, second)
}

async function showChannel(ctx: QueryCtx, listing: Listing, { channel, head }: Headed): Promise<Channel> {
  const { viewer, team, readMember, allowance } = listing
  const { _id: channelId, kind, projectId, createdBy, callQualityChosen = 'standard' } = channel
  const { readSeq = 0, ownPast, notify = defaultLevel(channel), closed } = listing.readStates.get(channelId) ?? {}
  const members = kind === 'channel' ? undefined : await membersIn(ctx, channelId, readMember)
  const reader = { memberId: viewer._id, channelId, readSeq, ownPast }
  const unread = head.lastSeq > readSeq ? await countUnread(ctx, reader, head, allowance) : 0
  return {
    channelId,
    kind,
    name: channel.name ?? directName(channel, members ?? [], viewer),
    projectId,
    createdBy,
    readSeq,
    lastSeq: head.lastSeq,
    unread,
    mentions: unread > 0 ? await countMentions(ctx, reader, allowance) : 0,
    notify,
    closed,
    members,
    runs: channel.runs && (await showDirectRuns(ctx, channel)),
    callQuality: withinTeamLimit(callQualityChosen, team),
    callQualityChosen,
  }
}

/** A direct message is named after the others in it, or else after its runs. */
function directName({ runs = [] }: Doc<'channels'>, members: MemberRef[], viewer: Doc<'members'>): string {
  const others = members.filter(({ memberId }) => memberId !== viewer._id).map(({ name }) => name)
  return (others.length > 0 ? others : runs.map(({ label }) => label)).join(', ')
}
