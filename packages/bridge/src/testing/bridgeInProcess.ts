import { join } from 'node:path'
import { type BridgeMessage, type BridgeMessageOf, isBridgeMessage, ROOM_FEATURES } from '@varlo/protocol'
import { expect, onTestFinished } from 'vitest'
import { defaultAdapters } from '../adapters'
import { Bridge, type BridgeOptions } from '../bridge'
import { DEFAULT_LIMITS } from '../config'
import type { MessageHandler, RoomLink } from '../link/convexLink'
import { ptyHost } from '../terminals/ptyHost'
import { temporaryFolder } from './temporaryFolder'

export const OWNER = { memberId: 'ana', name: 'Ana' }
export const TEAMMATE = { memberId: 'ben', name: 'Ben' }
export const PATIENTLY = { timeout: 20_000, interval: 10 }

/** Lets a test say what no sound room would. Like the room, it refuses a message that doesn't fit. */
class ScriptedLink implements RoomLink {
  readonly sent: BridgeMessage[] = []
  answer: (message: BridgeMessage) => unknown = () => {}
  handler: MessageHandler = () => Promise.reject(new Error('The bridge takes no messages yet.'))

  async send(message: BridgeMessage): Promise<unknown> {
    const plain: unknown = JSON.parse(JSON.stringify(message))
    if (!isBridgeMessage(plain)) throw new Error(`The room refuses ${JSON.stringify(message)}.`)
    this.sent.push(plain)
    return this.answer(plain)
  }

  onMessage(handler: MessageHandler): void {
    this.handler = handler
  }

  fallSilent(): void {}

  async isReachable(): Promise<boolean> {
    return true
  }

  claimRunMessages: RoomLink['claimRunMessages'] = unscripted
  holdRunMessages: RoomLink['holdRunMessages'] = unscripted
  say: RoomLink['say'] = unscripted
  attachUrl: RoomLink['attachUrl'] = unscripted
}

/** A started bridge of `OWNER` with real terminals, for which the test plays the room. */
export async function bridgeInProcess(
  options: Partial<BridgeOptions> = {},
  features: readonly string[] = ROOM_FEATURES,
) {
  const home = temporaryFolder()
  const link = new ScriptedLink()
  link.answer = () => ({ features })
  const bridge = new Bridge({
    link,
    limits: DEFAULT_LIMITS,
    belongsTo: OWNER.memberId,
    linkedBy: OWNER.memberId,
    profilesDir: join(home, 'profiles'),
    socketPath: join(home, 'bridge.sock'),
    zozuFilesIndex: join(home, 'zozu-files.json'),
    seenFoldersFile: join(home, 'folders.json'),
    terminalHost: ptyHost,
    adapters: defaultAdapters(),
    ...options,
  })
  onTestFinished(() => bridge.close())
  await bridge.start()

  async function tell(type: string, fields: object = {}): Promise<void> {
    await link.handler({ v: 1, type, ...fields }, true)
    await bridge.slowWork.settled()
    await bridge.outbox.sent()
  }
  const sentOf = <Type extends BridgeMessage['type']>(type: Type) =>
    link.sent.filter((message): message is BridgeMessageOf<Type> => message.type === type)
  const about = <Type extends 'terminal_output' | 'terminal_ended'>(type: Type, id: string) =>
    sentOf(type).filter((message) => 'terminalId' in message && message.terminalId === id)
  const output = (id: string) =>
    about('terminal_output', id)
      .map(({ data }) => data)
      .join('')

  return {
    bridge,
    link,
    home,
    tell,
    sentOf,
    output,
    start: (terminalId: string, command: string, fields: object = {}) =>
      tell('start_terminal', { terminalId, command, startedBy: OWNER, usesSlot: false, access: 'watch', ...fields }),
    printed: (id: string, text: string) => expect.poll(() => output(id), PATIENTLY).toContain(text),
    async ended(id: string) {
      await expect.poll(() => about('terminal_ended', id), PATIENTLY).toHaveLength(1)
      return about('terminal_ended', id)[0]
    },
  }
}

function unscripted(): Promise<never> {
  return Promise.reject(new Error('This test has not scripted that call.'))
}
