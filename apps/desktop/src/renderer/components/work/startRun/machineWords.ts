import type { MachineBlock, MachineFacts } from '@varlo/backend/lib/machineRules'
import { machineBlock, slotsFree, takesOnlyItsPersonsRuns, wakesOnRun } from '@varlo/backend/lib/machineRules'
import { ACCESS_META, counted } from '../../../lib/words/format'
import { mineOn } from '../../../lib/work/work'

/** Who starts a run, and whether as a thread, which uses no slot. */
export type Start = { me: string; isThread: boolean }

export function blockFor(machine: MachineFacts, { me, isThread }: Start): MachineBlock | undefined {
  return machineBlock(machine, mineOn(machine, me), isThread)
}

/** Stands at the end of a machine's row. */
export function machineNote(machine: MachineFacts, start: Start): string {
  const block = blockFor(machine, start)
  if (block) return block.tag
  if (mineOn(machine, start.me)) return 'Yours (no slot used)'
  if (slotsFree(machine) <= 0) return 'No slot used'
  return `${slotsFree(machine)} of ${counted(machine.slots, 'slot')} free`
}

/** Stands under a machine's name. */
export function machineLine(machine: MachineFacts, start: Start): string {
  const { belongsTo, mostOpenAccess } = machine
  const isMine = mineOn(machine, start.me)
  const block = blockFor(machine, start)?.sentence
  if (block && takesOnlyItsPersonsRuns(machine, isMine)) return block
  const whose = belongsTo.kind === 'team' ? 'Team' : isMine ? 'Your' : `${belongsTo.member.name}'s`
  const now = block ?? (wakesOnRun(machine) && 'Starts when you run')
  return [`${whose} machine with up to ${ACCESS_META[mostOpenAccess].label}`, now].filter(Boolean).join('. ')
}

/** Why no run can be started, or nothing. */
export function startReason(machines: readonly MachineFacts[] | undefined, start: Start): string | undefined {
  if (!machines) return 'Loading machines…'
  const [first] = machines
  if (!first) return 'Link a machine in Settings to start a run.'
  if (machines.some((machine) => !blockFor(machine, start))) return undefined
  return machines.length === 1
    ? `${first.name}: ${blockFor(first, start)?.sentence}`
    : 'No machine available. Check the list above.'
}
