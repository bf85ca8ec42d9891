import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { hookCall, runHook } from './cli/hookCommand'
import { processStreams } from './cli/streams'

// The desktop app's launchers set this to run us on its executable. Programs that we start must not inherit it.
delete process.env[SCRIPT_MODE]

// An agent waits for a hook after every tool call, so hooks go around the parser and all other commands.
const argv = process.argv.slice(2)
const hook = hookCall(argv)
if (hook) {
  process.exitCode = await runHook(hook, process.env, processStreams)
} else {
  const [{ main }, { endIfInterrupted }] = await Promise.all([import('./cli/main'), import('./cli/stopSignal')])
  process.exitCode = await main(argv)
  endIfInterrupted()
}
