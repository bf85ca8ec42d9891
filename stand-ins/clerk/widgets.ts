import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const VERSION = '1.36.0'
const SHA256 = '3e489d0798bf8b7fd6edc54e4d92cb52080b95235894803be1513c2a06643f77'

/** The folder of the real widgets' scripts. The package comes alone: installed, it would bring several wallet kits along. */
export function widgetsFolder(): string {
  const cache = fileURLToPath(new URL(`../../.cache/clerk-ui-${VERSION}`, import.meta.url))
  const folder = join(cache, 'package', 'dist')
  if (existsSync(join(folder, 'ui.browser.js'))) return folder
  mkdirSync(cache, { recursive: true })
  const archive = execFileSync('npm', ['pack', '--silent', `@clerk/ui@${VERSION}`], { cwd: cache })
    .toString()
    .trim()
  const digest = createHash('sha256')
    .update(readFileSync(join(cache, archive)))
    .digest('hex')
  if (digest !== SHA256) throw new Error(`${archive} is not the archive that was pinned.`)
  execFileSync('tar', ['-xzf', archive], { cwd: cache })
  return folder
}
