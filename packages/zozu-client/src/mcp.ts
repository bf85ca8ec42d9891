import { messageOf } from '@varlo/protocol/messageOf'
import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { runStdio } from './mcp/runStdio'

// The desktop app's launchers set this to run us on its executable. Programs that we start must not inherit it.
delete process.env[SCRIPT_MODE]
onClosedOutput(() => process.exit())

const complaint = await runStdio(process.env, process.argv.slice(2)).then(
  (isServing) =>
    !isServing &&
    "varlo-mcp needs a sign-in, or an agent's key. An agent gets its key from whoever added it, for VARLO_AGENT_KEY; a " +
      'person runs `varlo login` in a terminal.',
  (error) => `varlo-mcp: ${messageOf(error)}`,
)
if (complaint) {
  process.stderr.write(`${complaint}\n`)
  process.exitCode = 1
}
