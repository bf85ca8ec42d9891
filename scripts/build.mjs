import { install } from './lib/install.mjs'
import { runScript } from './lib/steps.mjs'
import { build } from './lib/targets.mjs'

await runScript(async () => {
  await install()
  await build(process.argv.slice(2))
})
