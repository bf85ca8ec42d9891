/*
 * Asks the Vud CLI for its sessions and then, one after another, for the windows of each, and
 * gathers the terminal blocks into one map. If the session list can't be had, Vud counts as not
 * running. If only one session's windows can't be read, its tabs are missing and the rest still
 * appear.
 */
import { fieldsOf, recordsOf, textOf } from '@varlo/protocol/foreignValues'
import { listSessions, ownSessionAmong, TERMINAL_CREATOR, type VudCall } from './vudCli'

/**
 * Each session costs a CLI call of its own, and this bounds how many are made.
 */
const SESSIONS_MAX = 64

export type TabLabels = { session: string; title: string }
/** Every terminal tab by its block's id, and the id of our own session where there is one. */
export type Layout = { running: boolean; tabs: Map<string, TabLabels>; ownSession?: string }

export async function readLayout(call: VudCall): Promise<Layout> {
  const tabs = new Map<string, TabLabels>()
  // Undefined stands for a failed call only. An empty list still means that Vud is running.
  const sessions = (await listSessions(call).catch(() => undefined))?.slice(0, SESSIONS_MAX)
  for (const { id, label: session } of sessions ?? []) {
    const { windows } = fieldsOf(await call(['window', 'ls', '-s', id, '--json']).catch(() => undefined))
    for (const window of recordsOf(windows)) {
      const blocks = recordsOf(window.layers).flatMap((layer) => recordsOf(layer.blocks))
      const terminals = blocks.filter((block) => block.creator_name === TERMINAL_CREATOR)
      for (const block of terminals) {
        // A block's own label matters only where a window has several terminals. Window "api" with
        // a block "logs" becomes "api · logs", while a lone terminal is just "api".
        const own = terminals.length > 1 && textOf(block.label)
        tabs.set(textOf(block.block_id) ?? '', {
          session,
          title: (textOf(window.label) ?? '') + (own ? ` · ${own}` : ''),
        })
      }
    }
  }
  return { running: sessions !== undefined, tabs, ownSession: ownSessionAmong(sessions ?? []) }
}
