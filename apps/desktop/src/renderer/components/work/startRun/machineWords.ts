import type { MachineFacts } from '@varlo/backend/lib/machineRules'
import { machineBlock, slotsFree, takesOnlyItsPersonsRuns, wakesOnRun } from '@varlo/backend/lib/machineRules'
import { ACCESS_META, counted } from '../../../lib/words/format'
import { mineOn } from '../../../lib/work/work'

const BLOCK_TAGS: [sentence: RegExp, tag: string][] = [
  [/is set to View: teammates/, 'Set to View'],
  [/is set to Suggest: teammates/, 'Set to Suggest'],
  [/^Bridge is offline/, 'Offline'],
  [/^Sharing is stopped/, 'Sharing stopped'],
  [/^No free slot/, 'No free slot'],
  [/deleted/, 'Being deleted'],
]

export function blockFor(machine: MachineFacts, me: string): string | undefined {
  return machineBlock(machine, mineOn(machine, me))
}

/** Stands at the end of a machine's row. */
export function machineNote(machine: MachineFacts, me: string): string {
  const block = blockFor(machine, me)
  if (block) return BLOCK_TAGS.find(([sentence]) => sentence.test(block))?.[1] ?? 'Unavailable'
  if (mineOn(machine, me)) return 'Yours (no slot used)'
  return `${Math.max(0, slotsFree(machine))} of ${counted(machine.slots, 'slot')} free`
}

/** Stands under a machine's name. */
export function machineLine(machine: MachineFacts, me: string): string {
  const { belongsTo, mostOpenAccess } = machine
  const isMine = mineOn(machine, me)
  const block = machineBlock(machine, isMine)
  if (block && takesOnlyItsPersonsRuns(machine, isMine)) return block
  const whose = belongsTo.kind === 'team' ? 'Team' : isMine ? 'Your' : `${belongsTo.member.name}'s`
  const now = block ?? (wakesOnRun(machine) && 'Starts when you run')
  return [`${whose} machine with up to ${ACCESS_META[mostOpenAccess].label}`, now].filter(Boolean).join('. ')
}

/** Why no run can be started, or nothing. */
export function startReason(machines: readonly MachineFacts[] | undefined, me: string): string | undefined {
  if (!machines) return 'Loading machines…'
  const [first] = machines
  if (!first) return 'Link a machine in Settings to start a run.'
  if (machines.some((machine) => !blockFor(machine, me))) return undefined
  return machines.length === 1 ? `${first.name}: ${blockFor(first, me)}` : 'No machine available. Check the list above.'
}
