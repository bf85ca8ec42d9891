import { runCodexSession } from '../codex/codexSession'
import { bridgeCommand } from '../platform/bridgeCommand'
import { bridgeSocketPath } from './runningBridge'
import { atSeparator } from './words'

export async function codex(words: string[]): Promise<void> {
  const command = words.includes('--') ? atSeparator(words).command : ['codex', ...words]
  process.exitCode = await runCodexSession(command, { bridgeSocket: bridgeSocketPath(), bridge: bridgeCommand() })
}
