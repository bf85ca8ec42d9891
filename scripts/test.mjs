import { install } from './lib/install.mjs'
import { runScript, toolSucceeds } from './lib/steps.mjs'
import { build } from './lib/targets.mjs'
import { installTestTools } from './lib/testTools.mjs'

await runScript(async () => {
  await install()
  installTestTools()
  await build()
  if (!toolSucceeds('vitest/vitest.mjs', ['run', ...process.argv.slice(2)])) process.exitCode = 1
})
