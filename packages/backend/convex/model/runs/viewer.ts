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
  machine(machineId: Id<'machines'>): Promise<Doc<'machines'>>
  /** An unlinked machine is shown nowhere. */
  linkedMachine(machineId: Id<'machines'>): Promise<Doc<'machines'> | undefined>
  canRead(channelId: Id<'channels'>): Promise<boolean>
  isAdmin(): Promise<boolean>
  task(taskId: Id<'tasks'>): Promise<Doc<'tasks'>>
}

/** What it has read it never reads again: in a mutation, open one after the writes. */
export function openViewer(ctx: QueryCtx, member: Doc<'members'>): Viewer {
  const machine = remembered((machineId: Id<'machines'>) => getRow(ctx, machineId))
  return {
    member,
    memberRef: memberReader(ctx),
    agent: remembered(async (memberId) => {
      const { agentId } = await getMember(ctx, memberId)
      return agentId && { ...(await memberRef(ctx, memberId)), agentId }
    }),
    machine,
    async linkedMachine(machineId) {
      const known = await machine(machineId)
      return known.unlinkedAt === undefined ? known : undefined
    },
    canRead: remembered(async (channelId) => (await readableChannel(ctx, member, channelId)) !== null),
    isAdmin: remembered<void, boolean>(() => isAdmin(ctx, member)),
    task: remembered((taskId) => getRow(ctx, taskId)),
  }
}
