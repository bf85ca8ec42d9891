import { firstName, isBelowDrive } from '@varlo/backend/lib/machineRules'
import type { Access } from '@varlo/protocol'
import type { ListedTerminal, Machine } from '../../../lib/room/records'
import { ACCESS_META, DAY, days } from '../../../lib/words/format'
import { cloudListState } from '../cloud/cloudWords'

export const PROFILE_CHOICES = [
  { ms: 0, label: 'No profiles' },
  { ms: DAY, label: '1 day' },
  { ms: 7 * DAY, label: '7 days' },
  { ms: 30 * DAY, label: '30 days' },
]

/** How sentences speak of a personal machine's person. */
export interface Owner {
  is: string
  shares: string
  takes: string
  whose: string
  Whose: string
}

export function ownerWords({ belongsTo }: Pick<Machine, 'belongsTo'>, mine: boolean): Owner | undefined {
  if (belongsTo.kind === 'team') return undefined
  if (mine) return { is: 'you', shares: 'you share', takes: 'you take', whose: 'your', Whose: 'Your' }
  const name = firstName(belongsTo.member.name)
  return { is: name, shares: `${name} shares`, takes: `${name} takes`, whose: `${name}'s`, Whose: `${name}'s` }
}

export function listLine(machine: Machine, viewerId: string): { text: string; up: boolean } {
  const { belongsTo, online, liveTerminals } = machine
  const cloud = machine.cloud && cloudListState(machine.cloud)
  const parts = [
    cloud?.label ?? (online ? 'Online' : 'Offline'),
    belongsTo.kind === 'person' && (belongsTo.member.memberId === viewerId ? 'yours' : belongsTo.member.name),
    liveTerminals > 0 && `${liveTerminals} live`,
    machine.t3?.state === 'needs_pairing' && 'T3 Code needs pairing again',
  ]
  return { text: parts.filter(Boolean).join(', '), up: online && (cloud?.up ?? true) }
}

export function levelLines(owner: Owner | undefined): Record<Access, string> {
  if (!owner) {
    const { watch, suggest, drive, open } = ACCESS_META
    return { watch: watch.description, suggest: suggest.description, drive: drive.description, open: open.description }
  }
  const { is, shares } = owner
  const asPerson = `Whoever is in control can act as ${is} on this computer.`
  return {
    watch: `Teammates can watch the terminals and threads ${shares}. They can't start runs here.`,
    suggest: `Teammates can suggest what to send in the terminals and threads ${shares}. They can't start runs here.`,
    drive: `Teammates can start runs here in a free slot, and ask for control. ${asPerson}`,
    open: `Teammates can start runs here in a free slot, and take control without asking. ${asPerson}`,
  }
}

export function accessHint(owner: Owner | undefined): string {
  return owner
    ? `Lowering it takes effect at once for terminals, Spaces and T3 Code threads here. At View or Suggest, ${owner.takes} control of every terminal and thread a teammate controls here, and that work keeps running. The bridge enforces this on the machine too.`
    : 'Anyone on the team can start runs here in a free slot. Lowering this takes effect at once for running terminals, Spaces and T3 Code threads. The bridge enforces it on the machine too.'
}

export function slotsHint(owner: Owner | undefined, level: Access): string {
  if (!owner) return 'Concurrent terminals the team and agents can run here.'
  const who = isBelowDrive(level)
    ? `At ${ACCESS_META[level].label}, only ${owner.whose} agents use slots.`
    : 'Concurrent terminals teammates and agents can start.'
  return `${who} ${owner.Whose} own terminals don't use slots.`
}

/** The terminals whose control goes back to the machine's person when it is set to `level`. */
export function takenBack({ belongsTo }: Machine, terminals: ListedTerminal[], level: Access): ListedTerminal[] {
  if (belongsTo.kind === 'team' || !isBelowDrive(level)) return []
  const { memberId } = belongsTo.member
  return terminals.filter(
    ({ driver }) => driver && driver.memberId !== memberId && driver.addedBy?.memberId !== memberId,
  )
}

export function handOverText(terminals: ListedTerminal[], level: Access): string {
  const can = level === 'watch' ? 'watch' : 'suggest commands in'
  return terminals.length === 1
    ? `You take control of this terminal. Its work keeps running, and ${terminals[0]?.driver?.name} can ${can} it from now on.`
    : `You take control of these ${terminals.length} terminals. Their work keeps running, and whoever had control can ${can} them from now on.`
}

/** A length that is none of the choices was set on the computer itself, and stands first. */
export function profileOptions({ longestProfileMs, limits }: Pick<Machine, 'longestProfileMs' | 'limits'>) {
  const offered = PROFILE_CHOICES.filter(({ ms }) => !limits || ms <= limits.longestProfileMs)
  const isCustom = !PROFILE_CHOICES.some(({ ms }) => ms === longestProfileMs)
  const choices = isCustom ? [{ ms: longestProfileMs, label: days(longestProfileMs) }, ...offered] : offered
  return choices.map(({ ms, label }) => ({ value: String(ms), label }))
}
