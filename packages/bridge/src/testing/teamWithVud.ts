import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { expect, vi } from 'vitest'
import { startVud } from '../../../../stand-ins/vud/testing'
import { PATIENTLY } from './bridgeInProcess'
import { teamWithBridge } from './teamWithBridge'

/** A real room and Ana's machine, on which Vud runs. */
export async function teamWithVud() {
  const vud = await startVud()
  const team = await teamWithBridge({ env: vud.env, limits: { mostOpenAccess: 'open' } })
  const { ana, bridge, machineId } = team
  const found = () => ana.query(api.vud.found, { machineId })

  /** As the person at the computer does. Waits until the room knows the tab by its title. */
  async function openTab(title: string, ...command: string[]) {
    await bridge.command(['vud-open', '--title', title, '--', ...command])
    const listed = async () => (await found()).tabs.find((tab) => tab.title === title) ?? expect.fail()
    return vud.tab((await vi.waitFor(listed, PATIENTLY)).tabRef)
  }
  const read = (terminalId: Id<'terminals'>) => ana.query(api.terminals.read, { terminalId })
  return { ...team, vud, found, openTab, read }
}
