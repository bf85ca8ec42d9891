import { execFile } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { REPOSITORY } from './startedProgram'

const SCRIPT = `
  const [build, main] = process.argv.slice(1)
  const { default: buildMain, bundleMain } = await import('./apps/desktop/build-main.mjs')
  await buildMain(build + '/main')
  if (main) await bundleMain(build + '/main', { chromium: main })
  await (await import('./packages/bridge/build.mjs')).default(build + '/bridge')
  await (await import('./apps/desktop/build-window.mjs')).default(build + '/renderer')`

/**
 * The app and its bridge with other build settings, for a `TestApp`; `main` replaces the entry for Chromium.
 * It lies inside the clone, where the programs find their packages.
 */
export async function buildWith(name: string, settings: Record<string, string>, main = ''): Promise<string> {
  const build = join(REPOSITORY, '.cache', name)
  rmSync(build, { recursive: true, force: true })
  const options = { cwd: REPOSITORY, env: { ...process.env, ...settings } }
  await promisify(execFile)(process.execPath, ['--input-type=module', '-e', SCRIPT, build, main], options)
  writeFileSync(join(build, 'main', 'programs', 'varlo-bridge.js'), "import '../../bridge/varlo-bridge.js'\n")
  return build
}
