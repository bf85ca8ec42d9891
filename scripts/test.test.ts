import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'

const RECIPE = `import { mkdirSync } from 'node:fs'
export default (out) => {
  console.log('For ' + process.env.VARLO_BUILD_ROOM_URL)
  mkdirSync(out, { recursive: true })
}`

/** Somebody goes on writing while it runs, and then presses Ctrl+C. */
const VITEST = `import { existsSync, writeFileSync } from 'node:fs'
console.log('Testing')
writeFileSync('package.json', 'half')
if (existsSync('.env.local')) process.kill(process.ppid, 'SIGINT')`

it.each([
  ['puts back the build of a clone with settings of its own', 'VARLO_BUILD_ROOM_URL=kelp', 0, ['For kelp']],
  ['leaves that to others who still test there', 'VARLO_BUILD_ROOM_URL=kelp', process.pid, []],
  ['builds nothing after the tests of any other', undefined, 0, []],
])('%s', (_what, settings, other, builtAfter) => {
  const clone = temporaryFolder()
  for (const folder of ['node_modules/vitest', 'packages/bridge', '.cache/tests'])
    mkdirSync(join(clone, folder), { recursive: true })
  cpSync('scripts', join(clone, 'scripts'), { recursive: true })
  writeFileSync(join(clone, 'package-lock.json'), '')
  writeFileSync(join(clone, 'node_modules/.installed'), createHash('sha256').update('').digest('hex'))
  writeFileSync(join(clone, 'node_modules/vitest/vitest.mjs'), VITEST)
  writeFileSync(join(clone, 'packages/bridge/build.mjs'), RECIPE)
  if (other) writeFileSync(join(clone, '.cache/tests/other'), String(other))
  if (settings) writeFileSync(join(clone, '.env.local'), settings)
  const env = { ...process.env, VITEST: undefined }
  const { stdout } = spawnSync(process.execPath, ['scripts/test.mjs'], { cwd: clone, env, encoding: 'utf8' })
  const lines = stdout.split('\n').filter((line) => /^(For|Testing)/.test(line))
  expect(lines).toEqual(['For undefined', 'Testing', ...builtAfter])
})
