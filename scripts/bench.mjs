import { install } from './lib/install.mjs'
import { runScript, toolSucceeds } from './lib/steps.mjs'
import { build } from './lib/targets.mjs'
import { installTestTools } from './lib/testTools.mjs'

await runScript(async () => {
  await install()
  installTestTools()
  await build()
  const args = ['run', '--config', 'bench/vitest.config.ts', ...process.argv.slice(2)]
  if (!toolSucceeds('vitest/vitest.mjs', args)) process.exitCode = 1
})
