import { execFile } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { startDeployRecorder } from './deployRecorder.mjs'
import { ROOT, StepError } from './steps.mjs'

const BACKEND = join(ROOT, 'packages/backend')
const GENERATED = join(BACKEND, 'convex/_generated')
const SHAPES = join(BACKEND, 'shapes.txt')
const CONVEX = join(ROOT, 'node_modules/convex/bin/main.js')

export async function generate() {
  await generateApiTypes()
  await keepShapes()
}

/** By a real deploy to a recorder: that proves that the functions bundle, and writes what a hosted deploy will write. */
async function generateApiTypes() {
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

/** A change that would end people's rooms or bridges is refused, and leaves the file as it was. */
async function keepShapes() {
  const { bundleProgram } = await import('./bundle.mjs')
  const outdir = join(ROOT, '.cache', 'shapes')
  await bundleProgram({ entryPoints: [join(BACKEND, 'scripts/shapes.ts')], outdir })
  const { compareShapes } = await import(pathToFileURL(join(outdir, 'shapes.js')))
  const { text, faults } = compareShapes(readShapes())
  if (faults.length === 0) return writeFileSync(SHAPES, text)
  throw new StepError(
    `${faults.join('\n')}\nWhere only your own room has ever had the earlier form, delete its lines in packages/backend/shapes.txt instead.`,
  )
}

export async function generatedIsCurrent() {
  const before = readGenerated()
  await generate()
  if (readGenerated() === before) return true
  console.error('The generated files of `packages/backend` were out of date. They are current now: commit them.')
  return false
}

function readGenerated() {
  const types = readdirSync(GENERATED).map((name) => readFileSync(join(GENERATED, name), 'utf8'))
  return [...types, readShapes()].join()
}

function readShapes() {
  return existsSync(SHAPES) ? readFileSync(SHAPES, 'utf8') : ''
}
