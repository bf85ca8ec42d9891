/*
 * Makes Vud tabs into shared terminals and takes them back. A run of the room first gets a new
 * tab, while an existing tab is looked up among the connected hosts, and both end in `shareHost`.
 * What the room asked for is refused with a `terminal_start_failed` message, what was asked on
 * this computer with a thrown `LocalRequestError`. Local requests do their checks and changes
 * inside the command queue, and then wait until the outbox has sent the news.
 */
import type { Received } from '@varlo/protocol'
import type { Queue } from '@varlo/protocol/queue'
import { LocalRequestError } from '../local/localErrors'
import { allowedAccess, refusesStart, usesSlot } from '../sharing/machineRules'
import type { SharingState } from '../sharing/sharingState'
import { isOneShot } from '../terminals/launch'
import { SHARING_HAS_STOPPED } from '../terminals/start'
import { type ShareNeeds, shareHost } from './shareHost'
import { VudTabError } from './tabs'

type Needs = ShareNeeds & { sharing: SharingState; commands: Queue }

/** Opens a tab for a run of the room. Its command is not rewritten for hooks: Vud tells how it is doing. */
export async function startVudTerminal(
  needs: Needs,
  message: Received<'start_terminal'>,
  signal: AbortSignal,
): Promise<void> {
  // A run that already exists gives no reason either, so a repeated message isn't reported as a
  // failure.
  const reason = await needs.terminals.counted(() => startNow(needs, message, signal))
  if (reason) await needs.outbox.emit({ type: 'terminal_start_failed', terminalId: message.terminalId, reason })
}

/**
 * Nothing is awaited between the checks and `shareHost`, so the tab can't be shared by somebody
 * else in between.
 */
export async function shareVudTab(needs: Needs, message: Received<'share_vud_tab'>): Promise<void> {
  const { sharing, terminals, vudTabs, outbox } = needs
  const { terminalId, tabRef, sharedBy, access } = message
  const refuse = (reason: string) => outbox.emit({ type: 'terminal_start_failed', terminalId, reason })
  if (!sharing.isOn) return refuse('sharing_stopped')
  // The terminal is already there, and a failure message would be wrong about it.
  if (terminals.find(terminalId)) return
  if (!vudTabs.available) return refuse('vud_unavailable')
  const host = vudTabs.hosts.get(tabRef)
  if (!host) return refuse('vud_tab_not_found')
  if (vudTabs.sharedAs.has(tabRef)) return refuse('vud_tab_shared')
  shareHost(needs, host, { terminalId, access, startedBy: sharedBy, inVud: 'tab' })
}

/** Gives the tab's id once the room has heard of it. */
export async function shareVudTabLocally(needs: Needs, target: string, access?: string): Promise<string> {
  const { sharing, vudTabs, machine } = needs
  const tabRef = await needs.commands.run(() => {
    if (!sharing.isOn) refuseRequest(SHARING_HAS_STOPPED)
    if (!vudTabs.available) refuseRequest("Vud tabs aren't available here: no Vud CLI, or this is Windows.")
    const host =
      vudTabs.find(target) ??
      refuseRequest(`No shareable Vud tab matches ${target}. List them with varlo-bridge vud-tabs.`)
    if (vudTabs.sharedAs.has(host.tabRef)) refuseRequest('That Vud tab is already shared.')
    const startedBy = { memberId: machine.linkedBy ?? 'local', name: 'Local' }
    // No `terminalId` is given, so the tab's own id serves as the terminal's. That is why `sent`
    // below waits for `tabRef`.
    shareHost(needs, host, { access: access ?? machine.limits.mostOpenAccess, startedBy, inVud: 'tab' })
    return host.tabRef
  })
  // Stands outside the queued part, so the command doesn't last until the room has been reached.
  await needs.outbox.sent(tabRef)
  return tabRef
}

export async function unshareVudTabLocally({ commands, vudTabs, terminals, outbox }: Needs, target: string) {
  const unshared = await commands.run(() => {
    // The terminal's id equals the tab's only for local shares. A tab shared by the room has the
    // id that the room chose, hence the lookup.
    const id = vudTabs.sharedAs.get(vudTabs.find(target)?.tabRef ?? '')
    const terminal = terminals.find(id ?? '') ?? refuseRequest(`No shared Vud tab matches ${target}.`)
    if (terminal.inVud === 'run') {
      refuseRequest(
        'That Vud tab is a run the room started, and unsharing it would end it. Stop the run in the room instead.',
      )
    }
    terminals.end(terminal)
    return terminal.id
  })
  await outbox.sent(unshared)
}

/** Gives the reason when it didn't start. */
async function startNow(
  needs: Needs,
  message: Received<'start_terminal'>,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { sharing, terminals, machine, vudTabs } = needs
  const { terminalId, startedBy, access } = message
  if (!sharing.isOn) return 'sharing_stopped'
  // The abort reason itself becomes the reason the room gets.
  if (signal.aborted) return String(signal.reason)
  if (terminals.find(terminalId)) return undefined
  if (refusesStart(machine, startedBy, message.accountable)) return 'owner_only'
  if (!vudTabs.available) return 'vud_unavailable'
  if (message.profileId !== undefined) return 'profile_not_supported'
  // A level off the scale fails here, before anything runs.
  allowedAccess(access, machine)
  const takesSlot = usesSlot(machine, startedBy)
  // A function, because it is asked again after the tab has opened.
  const lacksSlot = () => takesSlot && terminals.slotsInUse >= machine.limits.slots
  if (lacksSlot()) return 'no_free_slot'

  const userShell = isOneShot(message)
  const cwd = message.cwd || (await needs.folders.cloneOf(message.repo))
  const host = await vudTabs
    .open({ ...message, cwd, userShell, noColor: userShell || message.noColor === true })
    .catch((error) => (error instanceof VudTabError ? error.reason : 'vud_tab_failed'))
  // A string is the reason from the failed opening, anything else is the connected host.
  if (typeof host === 'string') return host
  // Vud took its time, and other terminals may have started meanwhile.
  const reason = signal.aborted ? String(signal.reason) : lacksSlot() && 'no_free_slot'
  // The tab is open by now, and without the kill its program would go on with no terminal to
  // belong to. With 4 slots, 3 may be in use before the opening and 4 after it, and then this run
  // has to give way.
  if (reason) {
    host.send({ type: 'kill' })
    return reason
  }
  // Follows the second slot check without any waiting, so the free slot is still free.
  shareHost(needs, host, { terminalId, access, startedBy, inVud: 'run', usesSlot: takesSlot })
  return undefined
}

/**
 * Returning `never` lets it stand after `??`, and the compiler then knows that the value is there.
 */
function refuseRequest(words: string): never {
  throw new LocalRequestError(words)
}
