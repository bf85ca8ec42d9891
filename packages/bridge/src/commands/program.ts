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
    const reason = failureReason(error)
    console.error(`Bridge command failed: ${reason}`)
    tellApp(reason)
    process.exitCode = 1
    if (isBug(error)) await reportError(error)
  }
}

/** Why this program ends, for the app that runs it. */
export function tellApp(failed: string): void {
  // Without a callback, an app that has gone would be an error of its own.
  process.send?.({ failed }, undefined, undefined, () => {})
}
