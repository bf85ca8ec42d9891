import { commandLine } from '../platform'
import { runVudHost } from '../vud/host'
import { bridgeSocketPath } from './runningBridge'
import { atSeparator, takeOption } from './words'

export async function vudHost(words: string[]): Promise<void> {
  const { own, command } = atSeparator(words)
  const options = {
    command: takeOption(own, '--command') || commandLine(command) || undefined,
    socketPath: takeOption(own, '--socket') || bridgeSocketPath(),
    terminalId: takeOption(own, '--terminal') || undefined,
    userShell: own.includes('--user-shell'),
    noColor: own.includes('--no-color'),
  }
  process.exit(await runVudHost(options))
}
