import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { Queue } from '@varlo/protocol/queue'
import { defaultAdapters } from './adapters'
import { Bridge, FAILED_ORDER } from './bridge'
import { type BridgeConfig, forgetPairing, PROFILES_FOLDER, updateConfig } from './config'
import { localRequests } from './dispatch'
import { ConvexLink, type LinkOptions } from './link/convexLink'
import { Cursor } from './link/cursor'
import { wakeLocalRoom } from './link/roomAddress'
import { LocalSocket } from './local/localSocket'
import { spacesOption } from './spaces/spacesOption'
import { ptyHost, windows } from './terminals/ptyHost'
import { endOrphanedHelpers } from './terminals/spawnHelper'
import { savedT3Pairing } from './threads/t3Pairing'
import { vudExecutable } from './vud/vudCli'

type Surroundings = {
  /** Tells the person of something that the bridge lives with. */
  warn(what: string, error: unknown): void
} & Pick<LinkOptions, 'ownHome' | 'onWait'>
type PairedConfig = BridgeConfig & { url: string; token: string }

/** Puts link, bridge and local socket together for one home. `linkLost` gives the first error that cut the link. */
export function makeDaemon(home: string, config: PairedConfig, socketPath: string, { warn, ...claim }: Surroundings) {
  const { url, token, afterSeq, machineId, teamId, limits, belongsTo, linkedBy } = config
  const saves = new Queue()
  const save = (change: (saved: BridgeConfig) => unknown, guard?: { token: string }) =>
    saves.run(() => updateConfig(home, change, guard))

  let onError: (error: unknown) => void = () => {}
  const linkLost = new Promise<unknown>((resolve) => {
    onError = resolve
  })
  const cursor = new Cursor({
    path: join(home, 'cursor'),
    token,
    saved: afterSeq,
    save: (afterSeq) => save((saved) => Object.assign(saved, { afterSeq }), { token }),
  })
  const link = new ConvexLink(url, token, {
    cursor,
    onError,
    onFailure: (error) => warn(FAILED_ORDER, error),
    ...claim,
  })
  const bridge = new Bridge({
    link,
    limits,
    belongsTo,
    linkedBy,
    afterSeq: cursor.seq,
    pairing: machineId ? { machineId, teamId } : undefined,
    profilesDir: join(home, PROFILES_FOLDER),
    zozuFilesIndex: join(home, 'zozu-files.json'),
    seenFoldersFile: join(home, 'folders.json'),
    claudeHooksFile: join(home, 'claude-hooks.json'),
    codex: true,
    hermes: { dir: join(home, 'hermes') },
    socketPath,
    terminalHost: ptyHost,
    threadsFile: join(home, 'threads.json'),
    t3SharingFile: join(home, 't3-threads.json'),
    adapters: defaultAdapters(process.platform, savedT3Pairing(home, config, save)),
    spaces: spacesOption(),
    vud: { executable: vudExecutable() },
    onError,
    warn,
    dropToken: () => save(forgetPairing, { token }),
  })
  const requests = {
    ...localRequests(bridge, (limits) => save((saved) => Object.assign(saved, { limits }))),
    link: () => ({ heldBy: link.heldBy }),
  }
  const socket = new LocalSocket(socketPath, requests, (...host) => bridge.vudTabs.attach(...host), home)

  // Silence comes first: what the room asks from now on waits for the next bridge.
  const end = async () => {
    link.fallSilent()
    await socket.close()
    await bridge.close()
    await link.close()
    await cursor.close()
  }
  let closing: Promise<void> | undefined
  const close = () => {
    closing ??= end()
    return closing
  }

  async function start(): Promise<void> {
    const consoles = join(home, 'consoles')
    try {
      await mkdir(home, { recursive: true, mode: 0o700 })
      windows?.consoleCleanup.recordIn(consoles)
      windows?.startHolder()
      await socket.start()
      void endOrphanedHelpers()
      await wakeLocalRoom(url)
      await bridge.start()
      windows?.consoleCleanup.sweep(consoles).catch(() => {})
    } catch (error) {
      await close()
      throw error
    }
  }

  return { start, close, linkLost }
}
