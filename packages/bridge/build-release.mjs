import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import buildBridge from './build.mjs'

const FILE = 'varlo-bridge.tgz'
// It holds a compiled file for each system, so npm fetches the right one at the install.
const TERMINAL_MODULE = '@lydell/node-pty'

/** The archive that computers without the app install, and beside it the values of the room's settings for it. */
export default async function buildRelease(out) {
  const folder = join(out, 'package')
  await buildBridge(join(folder, 'dist'))
  cpSync(new URL('bin', import.meta.url), join(folder, 'bin'), { recursive: true })
  const own = readManifest('package.json')
  const { version, engines } = readManifest('../../package.json')
  const { description, type, bin } = own
  const dependencies = { [TERMINAL_MODULE]: own.dependencies[TERMINAL_MODULE] }
  const manifest = { name: 'varlo-bridge', version, description, type, bin, engines, dependencies }
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest, null, 2))
  execFileSync('tar', ['-czf', FILE, 'package'], { cwd: out })
  rmSync(folder, { recursive: true })

  const sha256 = createHash('sha256')
    .update(readFileSync(join(out, FILE)))
    .digest('hex')
  writeFileSync(
    join(out, 'settings.env'),
    `VARLO_BRIDGE_TARBALL_SHA256=${sha256}\nVARLO_BRIDGE_TARBALL_VERSION=${version}\n`,
  )
}

function readManifest(path) {
  return JSON.parse(readFileSync(new URL(path, import.meta.url), 'utf8'))
}
