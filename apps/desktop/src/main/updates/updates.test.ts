import { EventEmitter } from 'node:events'
import { appendFileSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { DownloaderWithoutElectron } from '../../../../../stand-ins/updates/downloader'
import { appImageName, type Release, startFeed } from '../../../../../stand-ins/updates/testing'
import type { QuietReport } from '../../shared/updateSpec'
import { downloaderOf, type NativeUpdater } from '../shell/electron/downloader'
import { readUpdateKeys } from './signature'
import { Updates, type UpdatesOptions } from './updates'

const [OLD, NEW] = ['1.0.0', '1.1.0']
const HOUR = 3_600_000

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function installedApp(release: Partial<Release>, changes: Partial<UpdatesOptions> = {}, native?: NativeUpdater) {
  const feed = await startFeed()
  onTestFinished(feed.stop)
  feed.publish({ version: NEW, ...release })
  const folder = temporaryFolder()
  const applications = join(folder, 'applications')
  mkdirSync(applications)
  writeFileSync(join(applications, appImageName(OLD)), '')
  vi.stubEnv('APPIMAGE', join(applications, appImageName(OLD)))

  const life = new EventEmitter()
  const quit = vi.fn(() => void life.emit('quit', 0))
  const onQuit = (listener: (code: number) => void) => void life.on('quit', listener)
  const downloader = new DownloaderWithoutElectron({ version: OLD, site: feed.site, folder, quit, onQuit })
  const quiet: QuietReport = { idle: 'idle', terminals: 0 }
  const reported: Record<string, string>[] = []
  const onAppImageMoved = vi.fn()
  const updates = new Updates({
    build: { isDevelopment: false, platform: 'linux', version: OLD, env: process.env },
    updater: { open: async (listener) => downloaderOf(downloader, listener, native), fetch },
    site: feed.site,
    keys: readUpdateKeys(feed.trustedKeys),
    quiet: async () => quiet,
    onState() {},
    onAppImageMoved,
    reportError: (_error, tags) => reported.push(tags),
    ...changes,
  })
  return {
    ...{ feed, updates, downloader, quiet, quit, reported, onAppImageMoved },
    warned: vi.spyOn(console, 'warn').mockImplementation(() => {}),
    cached: join(folder, 'updater', 'pending', appImageName(NEW)),
    installed: () => readdirSync(applications),
    reaches: (phase: string) => expect.poll(() => updates.current().phase, { timeout: 15_000 }).toBe(phase),
  }
}

describe.runIf(process.platform === 'linux')('an update', () => {
  it('that one trusted key vouches for is installed at the quit, and not before', async () => {
    const app = await installedApp({ signers: ['stranger', 'release'] })
    await app.updates.start()
    await app.reaches('ready')
    expect(await app.updates.check()).toMatchObject({ phase: 'ready', next: NEW })
    expect(app.installed()).toEqual([appImageName(OLD)])
    app.quit()
    expect(app.installed()).toEqual([appImageName(NEW)])
    expect(app.onAppImageMoved).toHaveBeenCalledWith(expect.stringContaining(appImageName(NEW)))
  })

  it.each<[Partial<Release>, string, string]>([
    [{ tampered: 'unlisted' }, 'signature', "the downloaded file isn't one the feed lists"],
    [{ tampered: 'listed' }, 'signature', 'the signature is for another file or version'],
    [{ signedAs: { version: '0.9.0' } }, 'signature', 'the signature is for another file or version'],
    [{ signers: ['stranger'] }, 'signature', "signed with a key the app doesn't trust"],
    [{ signers: ['stranger', 'forger', 'stranger'] }, 'signature', "the signature doesn't match"],
    [{ signers: [] }, 'signature', 'no signature published'],
    [{ signedAs: { channel: 'test' } }, 'signature', 'the signature is for the test channel'],
    [{ version: '1.1.0-test.1' }, 'channel', "it's for the test channel, and this app is on latest"],
    [{ version: '1.1.0-beta.1' }, 'channel', 'it belongs to no release channel'],
  ])('with %j is never installed', async (release, failure, reason) => {
    const app = await installedApp(release)
    await app.updates.start()
    await app.reaches('failed')
    expect(app.updates.current().failure).toBe(failure)
    expect(app.warned).toHaveBeenCalledWith(`Varlo Roda: Update ${release.version ?? NEW} refused: ${reason}.`)
    expect(app.reported).toMatchObject([{ update_stage: failure, update_channel: 'latest' }])
    expect(app.updates.restart(true)).toBe(false)
    app.quit()
    expect([app.installed(), existsSync(app.cached)]).toEqual([[appImageName(OLD)], false])
  })

  it('that is swapped after its check is never installed', async () => {
    const app = await installedApp({})
    app.feed.behaviour.onSignature = () => void appendFileSync(app.cached, '# swapped\n')
    await app.updates.start()
    await app.reaches('failed')
    expect(app.warned).toHaveBeenCalledWith(expect.stringContaining('the file changed after its check'))
    app.quit()
    expect(app.installed()).toEqual([appImageName(OLD)])
  })

  it.each(['preparing', 'ready'])('is given up when the downloader fails while it is %s', async (phase) => {
    const app = await installedApp({})
    const breakDown = () => void app.downloader.emit('error', new Error('Broken'))
    if (phase === 'preparing') app.feed.behaviour.onSignature = breakDown
    await app.updates.start()
    if (phase === 'ready') await app.reaches('ready').then(breakDown)
    await app.reaches('failed')
    // Time for the checks of the ended attempt to come to their end.
    await new Promise((resolve) => setTimeout(resolve, 200))
    app.quit()
    expect([app.updates.current().phase, app.installed()]).toEqual(['failed', [appImageName(OLD)]])
  })

  it('that keeps failing is reported once, being offline never, and the next try can succeed', async () => {
    const app = await installedApp({})
    app.feed.behaviour.onSignature = () => 500
    await app.updates.start()
    await app.reaches('failed')
    await app.updates.check()
    await app.reaches('failed')
    expect(app.reported).toMatchObject([{ area: 'updates', update_stage: 'prepare', update_code: 'HTTP_500' }])
    app.feed.behaviour.onSignature = undefined
    await app.updates.check()
    await app.reaches('ready')

    const offline = await installedApp({})
    offline.feed.stop()
    await offline.updates.start()
    expect([offline.updates.current().phase, offline.reported]).toEqual(['failed', []])
  })

  it('is looked for every four hours', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'Date'] })
    const app = await installedApp({ version: OLD })
    await app.updates.start()
    vi.advanceTimersByTime(3.9 * HOUR)
    expect(app.updates.current().phase).toBe('idle')
    vi.advanceTimersByTime(0.1 * HOUR)
    expect(app.updates.current()).toMatchObject({ phase: 'checking', checkedAt: Date.now() })
  })

  it('restarts the app by itself only when nobody is there, with no call and no terminal', async () => {
    vi.useFakeTimers({ toFake: ['setInterval'] })
    const { updates, quiet, quit, reaches, installed } = await installedApp({})
    await updates.start()
    await reaches('ready')
    for (const busy of [{ terminals: 1 }, { terminals: null }, { idle: 'active' }, { idle: 'unknown' }]) {
      Object.assign(quiet, { idle: 'idle', terminals: 0 }, busy)
      expect(await updates.restartIfQuiet()).toBe(false)
    }
    Object.assign(quiet, { idle: 'locked', terminals: 0 })
    // A call that begins at the last moment still holds it.
    expect(await updates.restartIfQuiet()).toBe(true)
    updates.setInCall(true)
    await nextTurn()
    expect(await updates.restartIfQuiet()).toBe(false)
    expect(quit).not.toHaveBeenCalled()

    updates.setInCall(false)
    vi.advanceTimersByTime(60_000)
    await expect.poll(installed).toEqual([appImageName(NEW)])
  })

  it('that the system must stage is ready only then, and after a failure no staging quits the app', async () => {
    const native = Object.assign(new EventEmitter(), { checkForUpdates: vi.fn() })
    const app = await installedApp({}, {}, native)
    await app.updates.start()
    await expect.poll(() => native.checkForUpdates).toHaveBeenCalled()
    expect(app.updates.current().phase).toBe('preparing')
    native.emit('update-downloaded')
    expect(app.updates.current().phase).toBe('ready')

    native.on('update-downloaded', app.quit)
    app.downloader.emit('error', new Error('Broken'))
    native.emit('update-downloaded')
    expect([app.updates.current().phase, app.quit.mock.calls]).toEqual(['failed', []])
  })

  const build = { isDevelopment: false, platform: 'linux', version: OLD, env: { APPIMAGE: '/app' } }
  it.each<[string, Partial<UpdatesOptions>]>([
    ['development', { build: { ...build, isDevelopment: true } }],
    ['turned-off', { build: { ...build, env: { VARLO_NO_UPDATES: '1' } } }],
    ['unavailable', { keys: readUpdateKeys('') }],
    ['unavailable', { updater: undefined }],
    ['linux-package', { build: { ...build, env: {} } }],
    ['unknown-channel', { build: { ...build, version: '1.0.0-beta.1' } }],
  ])('is not looked for when updates are off: %s', async (off, changes) => {
    const { updates, feed } = await installedApp({}, changes)
    await updates.start()
    expect([await updates.check(), feed.asked]).toMatchObject([{ phase: 'off', off }, []])
  })
})
