import { randomUUID } from 'node:crypto'
import { type ActorRef, VUD_FEATURE } from '@varlo/protocol'
import { VudAdapter } from '../adapters/vud'
import type { SeenFolders } from '../clones/seenFolders'
import type { Outbox } from '../link/outbox'
import { allowedAccess, type Machine } from '../sharing/machineRules'
import { BridgeTerminal } from '../terminals/terminal'
import type { Terminals } from '../terminals/terminals'
import type { HostLink } from './hostLink'
import { tabProcess } from './tabProcess'
import type { VudTabs } from './tabs'

export type ShareNeeds = {
  machine: Machine
  terminals: Terminals
  outbox: Outbox
  vudTabs: VudTabs
  folders: SeenFolders
}

type Share = {
  /** Absent when the tab is shared from this computer. */
  terminalId?: string
  access: string
  startedBy: ActorRef
  inVud: 'run' | 'tab'
  usesSlot?: boolean
}

/** Makes one more terminal of a tab. Nothing here waits, so no stop can come in between. */
export function shareHost(
  { machine, terminals, outbox, vudTabs, folders }: ShareNeeds,
  host: HostLink,
  share: Share,
): void {
  const { terminalId, startedBy, inVud, usesSlot = false } = share
  const { tabRef, sessionRef } = host
  const { command, cwd } = host.hello
  const id = terminalId ?? tabRef
  const access = allowedAccess(share.access, machine)
  const tellSize = () => void outbox.emit({ type: 'terminal_size', terminalId: id, ...host.size })

  // Before the terminal is made: the output and even the end of a short run may be waiting for it already.
  void outbox.emit({
    type: 'terminal_started',
    terminalId,
    localRef: inVud === 'run' ? id : tabRef,
    title: command,
    tool: 'vud',
    cwd: cwd || undefined,
    access,
    vud: outbox.wasAnnounced(VUD_FEATURE) ? { sessionRef, tabRef } : undefined,
  })
  void outbox.emit({ type: 'run_state_changed', source: { kind: 'terminal', terminalId: id }, state: 'unknown' })
  if (terminalId && access !== share.access) void outbox.emit({ type: 'terminal_access', terminalId, access })
  tellSize()

  const process = tabProcess(host, vudTabs.call, inVud === 'run')
  // Nobody is told the secret: no program in a tab may speak for its run.
  const facts = { id, secret: randomUUID(), process, cwd, access, startedBy, isPersonal: false, usesSlot, inVud }
  const terminal = new BridgeTerminal(facts, outbox)
  terminals.add(terminal)
  if (cwd) folders.add(terminal)
  if (!terminal.isShared) return

  const { executable, env } = vudTabs.needs
  const adapter = new VudAdapter({ executable, target: sessionRef, block: tabRef })
  const follower = adapter.start({ command, cwd, env, report: (update) => terminal.report(update) })
  const sizes = host.onSize(tellSize)
  vudTabs.sharedAs.set(tabRef, id)
  terminal.whileShared.addEventListener('abort', () => {
    follower.close()
    sizes.dispose()
    if (vudTabs.sharedAs.get(tabRef) === id) vudTabs.sharedAs.delete(tabRef)
    vudTabs.report()
  })
  host.send({ type: 'stream', on: true })
  vudTabs.report()
}
