import { type MachineLimits, minAccess } from '@varlo/protocol'
import type { Bridge } from './bridge'
import { validateLimits } from './config'

export function stopSharing({ sharing, runKeys, terminals }: Bridge, by: 'machine' | 'zozu' = 'machine'): void {
  sharing.stop(by)
  runKeys.clear()
  for (const terminal of terminals.all()) {
    // What the person started at this computer is theirs, and goes on running.
    if (terminal.isPersonal) terminal.unshare({ reason: 'stopped' })
    else terminals.end(terminal)
  }
}

/** Lower limits bring access down. They end no terminal and shorten no profile. */
export async function setLimits({ machine, terminals, outbox }: Bridge, asked: unknown): Promise<MachineLimits> {
  const limits = validateLimits(asked)
  machine.limits = limits
  for (const terminal of terminals.all()) {
    const access = minAccess(terminal.access, limits.mostOpenAccess)
    if (access === terminal.access) continue
    terminal.access = access
    void outbox.emit({ type: 'terminal_access', terminalId: terminal.id, access })
  }
  await outbox.emit({ type: 'limits_changed', limits })
  return limits
}

export async function unlink(bridge: Bridge): Promise<void> {
  stopSharing(bridge)
  await bridge.profiles.deleteAll()
  await bridge.options.dropToken?.()
}
