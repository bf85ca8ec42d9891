import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readableChannel } from '../channels/access'
import { type MemberRef, memberReader, memberRef } from '../members/memberRefs'
import { getMember, isAdmin } from '../members/members'
import { getRow, remembered } from '../rows'

/** Whom work is shown to. A long list names the same few members and machines, so each is read once. */
export interface Viewer {
  member: Doc<'members'>
  memberRef(memberId: Id<'members'>): Promise<MemberRef>
  agent(memberId: Id<'members'>): Promise<(MemberRef & { agentId: Id<'agents'> }) | undefined>
  /** An unlinked machine is shown nowhere. */
  linkedMachine(machineId: Id<'machines'>): Promise<Doc<'machines'> | undefined>
  canRead(channelId: Id<'channels'>): Promise<boolean>
  isAdmin(): Promise<boolean>
  ownsTask(taskId: Id<'tasks'>): Promise<boolean>
}

/** What it has read it never reads again: in a mutation, open one after the writes. */
export function openViewer(ctx: QueryCtx, member: Doc<'members'>): Viewer {
  return {
    member,
    memberRef: memberReader(ctx),
    agent: remembered(async (memberId) => {
      const { agentId } = await getMember(ctx, memberId)
      return agentId && { ...(await memberRef(ctx, memberId)), agentId }
    }),
    linkedMachine: remembered(async (machineId) => {
      const machine = await getRow(ctx, machineId)
      return machine.unlinkedAt === undefined ? machine : undefined
    }),
    canRead: remembered(async (channelId) => (await readableChannel(ctx, member, channelId)) !== null),
    isAdmin: () => isAdmin(ctx, member),
    ownsTask: remembered(async (taskId) => (await getRow(ctx, taskId)).ownerId === member._id),
  }
}
