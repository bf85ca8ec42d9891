import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { systemOpener } from '@varlo/protocol/node/systemOpener'

/** Never fails: the printed link still works. */
export async function openInBrowser(link: string): Promise<void> {
  const [program, ...args] = systemOpener(link)
  const child = spawn(program, args, { detached: true, stdio: 'ignore' })
  child.unref()
  await once(child, 'spawn').catch(() => {})
}
