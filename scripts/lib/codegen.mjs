import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { startDeployRecorder } from './deployRecorder.mjs'
import { ROOT, StepError } from './steps.mjs'

const BACKEND = join(ROOT, 'packages/backend')
const GENERATED = join(BACKEND, 'convex/_generated')
const CONVEX = join(ROOT, 'node_modules/convex/bin/main.js')

/** By a real deploy to a recorder: that proves that the functions bundle, and writes what a hosted deploy will write. */
export async function generateApiTypes() {
  const recorder = await startDeployRecorder()
  const args = ['deploy', '--url', recorder.url, '--admin-key', 'recorder', '--typecheck', 'disable', '--yes']
  // No setting of this computer may lead the command to a real deployment, and with `CI` it reports to nobody.
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith('CONVEX_'))
  const env = { ...Object.fromEntries(own), CI: '1' }
  try {
    await promisify(execFile)(process.execPath, [CONVEX, ...args], { cwd: BACKEND, env })
  } catch (error) {
    throw new StepError(`${error.stderr}\nThe room's functions can't be deployed as they are.`)
  } finally {
    recorder.close()
  }
  if (!recorder.modules.includes('http.js')) throw new StepError("The deploy didn't carry the room's functions.")
}

export async function apiTypesAreCurrent() {
  const before = readGenerated()
  await generateApiTypes()
  if (readGenerated() === before) return true
  console.error('The generated api types were out of date. They are current now: commit them.')
  return false
}

function readGenerated() {
  return readdirSync(GENERATED)
    .map((name) => readFileSync(join(GENERATED, name), 'utf8'))
    .join()
}
