import { apiTypesAreCurrent } from './lib/codegen.mjs'
import { install } from './lib/install.mjs'
import { runScript, StepError, toolSucceeds } from './lib/steps.mjs'

await runScript(async () => {
  await install()
  const results = [
    await apiTypesAreCurrent(),
    toolSucceeds('typescript/bin/tsc', ['-b']),
    toolSucceeds('@biomejs/biome/bin/biome', ['check', '--error-on-warnings']),
  ]
  if (results.includes(false)) throw new StepError('The check failed. `npm run format` mends what it can.')
  console.log('Types, lint and format are in order.')
})
