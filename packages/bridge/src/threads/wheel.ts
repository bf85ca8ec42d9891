/*
 * Settles who drives a thread and how open it is, within the machine's limits. Requests are
 * checked against the tables, and the room hears back when it didn't get what it asked for. When
 * the limits themselves come down, `lowerAccess` brings the stored levels down with them and
 * announces the new ones.
 */
import type { Received } from '@varlo/protocol'
import { allowedAccess, mayDrive } from '../sharing/machineRules'
import { type ThreadNeeds, tell } from './needs'

export async function changeDriver(needs: ThreadNeeds, message: Received<'thread_driver_changed'>): Promise<void> {
  const { tables, machine } = needs
  const { threadRef, driver, starterId } = message
  // A file from an earlier bridge may lack starters.
  if (starterId && !tables.starters.has(threadRef)) {
    tables.starters.set(threadRef, starterId)
    await tables.save()
  }
  // Without a known starter, the thread counts as started by the member who linked the machine.
  const startedBy = { memberId: tables.starters.get(threadRef) ?? machine.linkedBy ?? '', name: '' }
  const access = tables.access.get(threadRef) ?? 'watch'
  // Taking the driver away needs no permission, only naming one does.
  if (!driver || mayDrive(machine, { access, startedBy }, driver)) return tables.setDriver(threadRef, driver)
  const { memberId } = driver
  await tell(needs, { type: 'input_rejected', terminalId: threadRef, memberId, reason: 'driver_change_rejected' })
}

export async function changeAccess(needs: ThreadNeeds, message: Received<'change_thread_access'>): Promise<void> {
  const { threadRef } = message
  const access = allowedAccess(message.access, needs.machine)
  await needs.tables.setAccess(threadRef, access)
  // The room is told only when the level was changed on the way. Otherwise it has what it asked
  // for.
  if (access !== message.access) await tell(needs, { type: 'thread_access', threadRef, access })
}

/** After the machine's limits came down. */
export async function lowerAccess(needs: ThreadNeeds): Promise<void> {
  const { tables, machine } = needs
  const access = machine.limits.mostOpenAccess
  // The table goes by name, and one thread may stand in it under several.
  const lowered = [...tables.access]
    .filter(([, level]) => allowedAccess(level, machine) !== level)
    .map(([name]) => name)
  if (lowered.length === 0) return
  for (const name of lowered) tables.access.set(name, access)
  await tables.save()
  // Names of the same thread fall together here: two lowered names with one id make one message.
  for (const threadRef of new Set(lowered.map((name) => tables.threadId(name)))) {
    void tell(needs, { type: 'thread_access', threadRef, access })
  }
}
