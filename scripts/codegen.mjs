import { generate } from './lib/codegen.mjs'
import { install } from './lib/install.mjs'
import { runScript } from './lib/steps.mjs'

await runScript(async () => {
  await install()
  await generate()
})
