import type { Access } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import type { UnversionedMessage } from '../bridge/inbox'
import type { MemberName } from '../members/memberRefs'

export type SurfaceId = Doc<'watchers'>['surface']

export interface Control {
  driver?: Id<'members'>
  /** Who is back in control should the bridge refuse the present driver. */
  driverBefore?: Id<'members'>
  access: Access
  loweredFrom?: Access
}

/** What people watch together and one of them drives. Each kind makes one of its own rows, as they stand now. */
export interface Surface extends Control {
  _id: SurfaceId
  runId: Id<'runs'>
  machineId: Id<'machines'>
  startedBy: Id<'members'>
  endedAt?: number
  /** As refusals name it. */
  noun: string
  /** Below Ask for control its bridge takes no driver but its starter, not even the machine's person. */
  isKeptForStarter?: boolean
  /** Why its control and access can't change just now, although it goes on and its machine is online. */
  obstacleOn?(machine: Doc<'machines'>): string | undefined
  /** A new driver is written to its run as well, by the caller. */
  save(ctx: MutationCtx, fields: Partial<Control>): Promise<void>
  driverMessage(driver: MemberName | undefined): UnversionedMessage
  accessMessage(access: Access): UnversionedMessage
}
