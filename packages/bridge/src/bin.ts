// An agent waits for this program at every tool call: whatever is imported here is paid for each time.
import { onClosedOutput } from '@varlo/protocol/closedOutput'
import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { runCommandLine } from './cli'
import { sendTestError, startTelemetry } from './telemetry/reports'

onClosedOutput()
startTelemetry()
await sendTestError()
// Terminals must not inherit it: any desktop app started from one would run as a script.
delete process.env[SCRIPT_MODE]
await runCommandLine(process.argv.slice(2))
