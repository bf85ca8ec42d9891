import { createInterface } from 'node:readline'
import { isatty } from 'node:tty'
import { bridgeHome } from '../config'
import { pairMachine } from '../link/pairing'
import { defaultRoomUrl } from '../link/roomAddress'
import { bridgeRunning } from '../local/localClient'
import { bridgeSocketPath } from './runningBridge'
import { takeOption } from './words'

const USAGE = 'Usage: varlo-bridge pair <code> --url <convex url>'

export async function pair(words: string[]): Promise<void> {
  const others = [...words]
  const url = takeOption(others, '--url') ?? defaultRoomUrl()
  if (!url) throw new Error(USAGE)
  if (await bridgeRunning(bridgeSocketPath())) {
    throw new Error(
      'A bridge is running with this config. Stop it first (end varlo-bridge run, quit the Varlo Roda app, or systemctl --user stop varlo-bridge), then pair again.',
    )
  }
  const code = others.find((word) => !word.startsWith('--')) ?? (await askForCode())
  if (!code) throw new Error(USAGE)
  await pairMachine(bridgeHome(), url, code)
  console.log('Machine paired. Run varlo-bridge run to share terminals.')
}

/** Everyone on this computer can read a program's arguments, and whoever uses the code first has the pairing. */
async function askForCode(): Promise<string> {
  if (isatty(0)) process.stderr.write('Pairing code: ')
  for await (const line of createInterface({ input: process.stdin })) return line.trim()
  return ''
}
