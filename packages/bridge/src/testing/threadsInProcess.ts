import { join } from 'node:path'
import type { ThreadItem } from '@varlo/protocol'
import { expect } from 'vitest'
import { startT3, type T3 } from '../../../../stand-ins/t3/testing'
import type { T3Options } from '../adapters/t3/options'
import { exchangePairingToken } from '../adapters/t3/t3client'
import { T3CodeAdapter } from '../adapters/t3/t3code'
import { bridgeInProcess, OWNER, PATIENTLY } from './bridgeInProcess'
import { temporaryFolder } from './temporaryFolder'

const QUICKLY = { retryMs: 20, sessionPollMs: 20, pollMs: 20, threadFlushMs: 5, threadRetryMs: 20 }

export function sessionWith(t3: T3) {
  return exchangePairingToken(t3.url, t3.pairingToken())
}

/** A bridge that is paired with the stand-in for T3 Code, for which the test plays the room. */
export async function threadsInProcess(options: (t3: T3) => T3Options = () => ({})) {
  const [t3, home] = [await startT3(), temporaryFolder()]
  const adapter = new T3CodeAdapter({
    ...QUICKLY,
    project: t3.project.id,
    session: await sessionWith(t3),
    ...options(t3),
  })
  const files = { threadsFile: join(home, 'threads.json'), t3SharingFile: join(home, 't3-threads.json') }
  const room = await bridgeInProcess({ ...QUICKLY, ...files, adapters: [adapter], pairing: { machineId: 'machine' } })
  const { tell, sentOf } = room

  const last = <Type extends Parameters<typeof sentOf>[0]>(type: Type) => sentOf(type).at(-1)
  const told = (type: Parameters<typeof sentOf>[0], fields: object) =>
    expect.poll(() => last(type), PATIENTLY).toMatchObject(fields)

  return {
    ...room,
    ...files,
    t3,
    last,
    told,
    async launch(prompt: string, fields: object = {}) {
      await tell('start_thread', { runId: 'run', harness: 'claude-code', startedBy: OWNER, prompt, ...fields })
      return t3.thread('varlo-room-run')
    },
    /** What a room that kept everything would hold now. */
    conversation(): ThreadItem[] {
      const held = new Map<string, ThreadItem>()
      for (const { items, removed = [], reset } of sentOf('thread_items')) {
        if (reset) held.clear()
        for (const item of items) held.set(item.itemId, item)
        for (const itemId of removed) held.delete(itemId)
      }
      return [...held.values()]
    },
  }
}
