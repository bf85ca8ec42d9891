import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { failureReason } from '../link/failureReason'
import { isBug, reportError, sendTestError, startTelemetry } from '../telemetry/reports'

/** What comes before every command, and what becomes of its failure. */
export async function runProgram(command: () => Promise<void>): Promise<void> {
  onClosedOutput()
  startTelemetry()
  await sendTestError()
  // Terminals must not inherit it: any desktop app started from one would run as a script.
  delete process.env[SCRIPT_MODE]
  try {
    await command()
  } catch (error) {
    console.error(`Bridge command failed: ${failureReason(error)}`)
    process.exitCode = 1
    if (isBug(error)) await reportError(error)
  }
}
