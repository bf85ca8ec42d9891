import { spawn } from 'node:child_process'
import { once } from 'node:events'

/** Never fails: the printed link still works. */
export async function openInBrowser(link: string): Promise<void> {
  const [program, ...args] = opener(process.platform)
  const child = spawn(program, [...args, link], { detached: true, stdio: 'ignore' })
  child.unref()
  await once(child, 'spawn').catch(() => {})
}

function opener(platform: string): [string, ...string[]] {
  if (platform === 'darwin') return ['open']
  return platform === 'win32' ? ['rundll32', 'url.dll,FileProtocolHandler'] : ['xdg-open']
}
