import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ROOT, StepError, toolSucceeds } from './steps.mjs'

const BACKEND = join(ROOT, 'packages/backend')
const GENERATED = join(BACKEND, 'convex/_generated')

export function generateApiTypes() {
  // Without `--system-udfs` the generator asks a hosted deployment.
  const args = ['codegen', '--system-udfs', '--typecheck', 'disable']
  if (!toolSucceeds('convex/bin/main.js', args, { cwd: BACKEND }))
    throw new StepError('Generating the api types failed.')
}

export function apiTypesAreCurrent() {
  const before = readGenerated()
  generateApiTypes()
  if (readGenerated() === before) return true
  console.error('The generated api types were out of date. They are current now: commit them.')
  return false
}

function readGenerated() {
  return readdirSync(GENERATED)
    .map((name) => readFileSync(join(GENERATED, name), 'utf8'))
    .join()
}
