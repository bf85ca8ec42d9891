import type { Access, FoundSpace, SpacePower } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { MemberRef } from '../members/memberRefs'
import { getRow } from '../rows'
import { isPrivateTo } from '../runs/rights'
import type { Viewer } from '../runs/viewer'
import { watchersOf } from '../surfaces/watching'
import { goingSpacesOn, type Space, spacesFoundOn } from './spaces'

export interface SharedSpace {
  spaceId: Id<'spaces'>
  runId: Id<'runs'>
  spaceRef: string
  name: string
  os?: string
  kind?: string
  status: Doc<'spaces'>['status']
  power: SpacePower
  access: Access
  loweredFrom?: Access
  driver?: MemberRef
  sharedBy: MemberRef
  /** Absent once the machine is unlinked. */
  machine?: { machineId: Id<'machines'>; name: string; mostOpenAccess: Access }
  watching: MemberRef[]
  failReason?: string
}

export type ListedSpace = FoundSpace & { state: SpacePower; spaceId?: Id<'spaces'> }

export async function showSpace(ctx: QueryCtx, viewer: Viewer, space: Space): Promise<SharedSpace> {
  const { _id: spaceId, runId, spaceRef, name, os, kind, status, power, access, loweredFrom, failReason } = space
  const machine = await viewer.linkedMachine(space.machineId)
  const watchers = await watchersOf(ctx, spaceId)
  return {
    ...{ spaceId, runId, spaceRef, name, os, kind, status, power, access, loweredFrom, failReason },
    driver: space.driver && (await viewer.memberRef(space.driver)),
    sharedBy: await viewer.memberRef(space.sharedBy),
    machine: machine && { machineId: machine._id, name: machine.name, mostOpenAccess: machine.mostOpenAccess },
    watching: await Promise.all(watchers.map((watcher) => viewer.memberRef(watcher.memberId))),
  }
}

export async function listSpaces(ctx: QueryCtx, viewer: Viewer, machineId: Id<'machines'>): Promise<SharedSpace[]> {
  const rows: SharedSpace[] = []
  for (const space of await goingSpacesOn(ctx, machineId)) {
    if (!(await isPrivateTo(viewer, await getRow(ctx, space.runId)))) rows.push(await showSpace(ctx, viewer, space))
  }
  return rows
}

/** Without those whose share is private: offered once more, they would open nothing. */
export async function listFound(ctx: QueryCtx, viewer: Viewer, machineId: Id<'machines'>): Promise<ListedSpace[]> {
  const going = await goingSpacesOn(ctx, machineId)
  const rows: ListedSpace[] = []
  for (const found of (await spacesFoundOn(ctx, machineId))?.spaces ?? []) {
    const shared = going.find(({ spaceRef }) => spaceRef === found.spaceRef)
    if (shared && (await isPrivateTo(viewer, await getRow(ctx, shared.runId)))) continue
    rows.push({ ...found, state: found.state ?? 'running', spaceId: shared?._id })
  }
  return rows
}
