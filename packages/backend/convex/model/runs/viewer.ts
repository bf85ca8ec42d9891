import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readableChannel } from '../channels/access'
import { type MemberRef, memberReader } from '../members/memberRefs'
import { getRow, remembered } from '../rows'

/** Whom work is shown to. A long list names the same few members and machines, so each is read once. */
export interface Viewer {
  member: Doc<'members'>
  memberRef(memberId: Id<'members'>): Promise<MemberRef>
  /** An unlinked machine is shown nowhere. */
  linkedMachine(machineId: Id<'machines'>): Promise<Doc<'machines'> | undefined>
  canRead(channelId: Id<'channels'>): Promise<boolean>
}

/** What it has read it never reads again: in a mutation, open one after the writes. */
export function openViewer(ctx: QueryCtx, member: Doc<'members'>): Viewer {
  return {
    member,
    memberRef: memberReader(ctx),
    linkedMachine: remembered(async (machineId) => {
      const machine = await getRow(ctx, machineId)
      return machine.unlinkedAt === undefined ? machine : undefined
    }),
    canRead: remembered(async (channelId) => (await readableChannel(ctx, member, channelId)) !== null),
  }
}
