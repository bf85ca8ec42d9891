import { wellFormed } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { isT3Error } from '../adapters/t3/t3client'
import type { ThreadControl } from '../adapters/threadTypes'
import type { Outbox, Outgoing } from '../link/outbox'
import type { Machine } from '../sharing/machineRules'
import type { SharingState } from '../sharing/sharingState'
import type { ThreadTables } from './tables'

export type ThreadNeeds = {
  outbox: Outbox
  sharing: SharingState
  machine: Machine
  tables: ThreadTables
  /** Nothing while sharing is stopped, and on a bridge without an adapter for threads. */
  control(): ThreadControl | undefined
}

/** Texts from T3 Code are cut at fixed lengths, and half a character would make the room refuse the message. */
export function tell({ outbox }: Pick<ThreadNeeds, 'outbox'>, message: Outgoing): Promise<void> {
  const whole = JSON.stringify(message, (_name, value) => (typeof value === 'string' ? wellFormed(value) : value))
  return outbox.emit(JSON.parse(whole))
}

export function errorText(error: unknown): string {
  return isT3Error(error, 't3_unavailable') ? 't3_unavailable' : messageOf(error).slice(0, 300) || 'failed'
}
