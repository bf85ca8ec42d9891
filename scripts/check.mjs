import { existsSync, readdirSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { generatedIsCurrent } from './lib/codegen.mjs'
import { install } from './lib/install.mjs'
import { ROOT, runScript, StepError, toolSucceeds } from './lib/steps.mjs'

const DECLARATIONS = join(ROOT, '.cache/types')

await runScript(async () => {
  await install()
  const results = [
    await generatedIsCurrent(),
    typesAreRight(),
    toolSucceeds('@biomejs/biome/bin/biome', ['check', '--error-on-warnings']),
  ]
  if (results.includes(false)) {
    throw new StepError(
      'The check failed. `npm run format` mends what it can. A name that is missing may be on the wrong side: see `tsconfig`.',
    )
  }
  console.log('Types, lint and format are in order.')
})

function typesAreRight() {
  // By dates alone the compiler would miss that a file has gone, so what it remembers is made to look old.
  const remembered = existsSync(DECLARATIONS) ? readdirSync(DECLARATIONS) : []
  for (const file of remembered.filter((name) => name.endsWith('.tsbuildinfo'))) {
    utimesSync(join(DECLARATIONS, file), 0, 0)
  }
  return toolSucceeds('typescript/bin/tsc', ['-b'])
}
