import { readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { DesktopBus } from '../../../stand-ins/desktop-bus/testing'
import { PATH_WITH_STAND_INS } from '../../../stand-ins/testing'
import { frameOrigin } from '../src/shared/origins'
import { attachToWindow, freshComputer, openApp, SILENT_PAGE, TestApp } from './support'

declare global {
  var heard: unknown[]
}

it('gives the window the links of its own launch and of a second one, and a posted frame nothing', async () => {
  const app = await openApp({ env: SILENT_PAGE, args: ['varlo-room://open/team/t1'] })
  await app.page.evaluate(() => {
    globalThis.heard = []
    varlo?.onDeepLink?.(() => heard.push('link'))
  })
  expect(await app.launch(['varlo-room://invite/abcdefgh']).exited).toBe(0)
  await expect.poll(() => app.page.evaluate(() => heard)).toEqual(['link'])

  const src = `${frameOrigin('sandbox', app.page.url())}/posted`
  await app.page.evaluate((frame) => document.body.append(Object.assign(document.createElement('iframe'), frame)), {
    src,
  })
  await expect.poll(() => app.page.frame({ url: src })).toBeTruthy()
  const posted = app.page.frame({ url: src })
  expect(await posted?.evaluate(() => [typeof varlo, typeof varloSignIn])).toEqual(['undefined', 'undefined'])
  await expect(posted?.evaluate(() => parent.window.varlo?.takeDeepLinks?.())).rejects.toThrow('SecurityError')

  expect(await app.page.evaluate(async () => [await varlo?.takeDeepLinks?.(), await varlo?.takeDeepLinks?.()])).toEqual(
    [
      [
        { kind: 'open', path: ['team', 't1'] },
        { kind: 'invite', token: 'abcdefgh' },
      ],
      [],
    ],
  )
})

it("writes the window's lines to the log: nothing private, and no more than 50 a second", async () => {
  const app = await openApp({ env: SILENT_PAGE })
  const fields = { token: 'hush', name: 'Ana', path: join(homedir(), 'work'), reason: 'vrt_abcdefghijkl' }
  await app.page.evaluate((given) => varlo?.log?.('warn', 'test', 'private', given), fields)
  expect((await app.page.evaluate(() => varlo?.diagnostics?.()))?.recent).toEqual([
    expect.stringMatching(
      / WARN {2}\[renderer:test] private token=\[refused] name=\[refused] path=~\/work reason=\[secret]$/,
    ),
  ])

  // On a busy machine a burst may straddle two seconds of the clock; then we try another.
  await expect
    .poll(
      async () => {
        const logged = app.log().length
        await app.page.evaluate(async () => {
          const nextSecond = () => new Promise((resolve) => setTimeout(resolve, 1010 - (Date.now() % 1000)))
          await nextSecond()
          for (let line = 0; line < 60; line++) varlo?.log?.('info', 'test', 'burst')
          await nextSecond()
          varlo?.log?.('info', 'test', 'later')
          await varlo?.bridgeCommand?.()
        })
        return app
          .log()
          .slice(logged)
          .match(/burst$|dropped renderer lines.*|later$/gm)
      },
      { timeout: 60_000 },
    )
    .toEqual([...Array(50).fill('burst'), 'dropped renderer lines count=10', 'later'])
})

it.runIf(process.platform === 'linux')('works with the desktop: banners, links, the clipboard and power', async () => {
  const computer = freshComputer({ env: { ...SILENT_PAGE, PATH: PATH_WITH_STAND_INS, VARLO_QUIET: '' } })
  const bus = await DesktopBus.start(computer.folder)
  onTestFinished(bus.stop)
  const opened = join(computer.folder, 'opened')
  writeFileSync(opened, '')
  Object.assign(computer.env, bus.env, { XDG_OPEN_STAND_IN_LOG: opened })
  const app = new TestApp(computer)
  await app.start()

  const ids = { id: 'k', channelId: 'c', messageId: 'm' }
  const request = {
    kind: 'message',
    ...ids,
    who: 'Ben',
    where: '#tides',
    text: 'Look',
    direct: false,
    reason: 'reply',
  } as const
  await app.page.evaluate((given) => {
    globalThis.heard = []
    varlo?.onNotification?.((answer) => heard.push(answer))
    return varlo?.notify?.(given, 'session')
  }, request)
  const banner = await app.main.waitFor('a banner', () => bus.banners[0])
  expect(banner).toMatchObject({ title: 'Ben replied to you', body: expect.stringContaining('#tides\nLook') })
  bus.click(banner, 'Open')
  await expect.poll(() => app.page.evaluate(() => heard)).toEqual([{ choice: 'open', request, session: 'session' }])

  await app.page.evaluate(() =>
    ['mailto:ana@example.com', 'https://example.com/'].map((address) => window.open(address)),
  )
  await expect.poll(() => readFileSync(opened, 'utf8')).toBe('https://example.com/\n')
  expect(await app.page.evaluate(() => varlo?.openLogs?.())).toBe(true)
  await expect.poll(() => readFileSync(opened, 'utf8')).toContain(join(computer.dataFolder, 'logs'))

  const copy = (length: number) => app.page.evaluate((count) => varlo?.copyText?.('x'.repeat(count)), length)
  await copy(65_536)
  for (const length of [0, 65_537]) await expect(copy(length)).rejects.toThrow('Only text up to 64 KB can be copied.')

  await app.page.evaluate(() => void varlo?.onPower?.((event) => varlo?.log?.('info', 'test', event)))
  bus.announce('PrepareForSleep', true)
  await expect.poll(() => app.log()).toMatch(/\[power] suspend\n(.*\n)*.*\[renderer:test] suspend/)
  bus.announce('PrepareForShutdown', true)
  await expect.poll(() => app.log()).toContain('[power] shutdown')
})

it.each([
  ['as soon as its window is ready', (app: TestApp) => app.quit(), 'why="the window is ready"'],
  ['when its window is closed', (app: TestApp) => app.page.close().then(() => app.main.exited), '[app] will quit'],
])('quits %s', async (_case, quit, line) => {
  const app = await openApp({ env: SILENT_PAGE })
  await app.page.evaluate(() => void varlo?.onAppQuitting?.(() => varlo?.quitReady?.()))
  expect(await quit(app)).toBe(0)
  expect(app.log()).toContain(line)
})

it('opens anew with its arguments when it is launched while it quits', async () => {
  const app = await openApp({ env: SILENT_PAGE })
  const logged = app.log().length
  const quit = app.quit()
  await expect.poll(() => app.log()).toContain('asking the window')
  app.launch(['varlo-room://invite/abcdefgh'])
  expect(await quit).toBe(0)
  await expect.poll(() => app.log().includes('[window] loaded', logged), { timeout: 60_000 }).toBe(true)
  const page = await attachToWindow(app.computer)
  expect(await page.evaluate(() => varlo?.takeDeepLinks?.())).toEqual([{ kind: 'invite', token: 'abcdefgh' }])
})
