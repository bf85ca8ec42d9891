import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { api } from '@varlo/backend/api'
import { pairMachine, type TestMachine } from '@varlo/backend/testing'
import type { TestHost } from '@varlo/room-host/testing'
import { ConvexClient } from 'convex/browser'
import type { Page } from 'playwright-core'
import { it, onTestFinished } from 'vitest'
import {
  attachToWindow,
  onScreen,
  openTeam,
  openUnfiledTerminal,
  runOnRealBridge,
  type TestApp,
  typeLine,
  unfiledTerminalButton,
} from '../apps/desktop/e2e/support'
import { startBrowser } from '../apps/desktop/e2e/support/samplesPage'
import { serveBareTerminal } from './bareTerminal'
import { percentile, report, timeEach } from './figures'

const KEYS = 200
const ECHO = 'stty raw -echo; echo ready; cat'
const MIB = 1024 * 1024
const DETACHED_MS = 4000
const END = 'the very end'

it('echo', async () => {
  const { page } = await driving(ECHO)
  const folded = await echoTimes(page, 'x')
  await page.getByRole('button', { name: 'Show suggestions and activity' }).click()
  await page.locator('.terminal-screen').click()
  const baseline = { name: 'with the input log open', value: percentile(await echoTimes(page, 'o'), 95) }
  report({ name: 'Key to its echo drawn, p95', value: percentile(folded, 95), unit: 'ms', atMost: 80, baseline })
  const bareMs = percentile(await echoTimes(await bareEmulator(), 'x'), 95)
  report({
    name: 'The same beside a bare terminal',
    value: percentile(folded, 95) / bareMs,
    unit: 'times a bare one',
    // The room's client library alone takes 12.7 times as long, for a key there and its echo back.
    atMost: 25,
    baseline: { name: 'xterm.js on a bare socket', value: bareMs, unit: 'ms' },
  })
})

it('cat', async () => {
  const { page, bridge } = await driving('stty -echo; echo ready; read _; cat text; date +%s%3N; cat')
  writeFileSync(join(bridge.folder, 'text'), `${lines(10_000_000)}${END}\n`)
  const keyDelays = await page.evaluateHandle(() => {
    const delays: number[] = []
    // From the moment at which the system saw the key to the frame after its handlers.
    const note = ({ timeStamp }: Event) => requestAnimationFrame(() => delays.push(performance.now() - timeStamp))
    addEventListener('keydown', note, { capture: true })
    return delays
  })

  const startedAt = Date.now()
  await typeLine(page, '')
  let shownAt: number | undefined
  void whenDrawn(page, END).then((at) => (shownAt = at))
  while (shownAt === undefined) await page.keyboard.press('x', { delay: 20 })

  await onScreen(page, /^\d{13}/)
  const endedAt = Number((await page.locator('.xterm-rows').innerText()).match(/\d{13}/)?.[0])
  const slowest = Math.max(...(await keyDelays.jsonValue()))
  report({ name: 'Slowest key during cat of 10 MB', value: slowest, unit: 'ms', atMost: 200 })
  const baseline = { name: 'cat itself', value: endedAt - startedAt }
  report({
    name: 'End of cat until its last line is drawn',
    value: shownAt - endedAt,
    unit: 'ms',
    atMost: 5000,
    baseline,
  })
})

it.each([
  ['a log', 16 * 1024],
  ["an agent's small redraws", 256],
])('history of %s', async (kind, pieceBytes) => {
  const { ana, host } = await openTeam(['Ana'])
  const machine = await pairMachine(host, ana)
  const [empty, long] = [await machine.start(ana, { title: 'Empty' }), await machine.start(ana, { title: 'Long' })]
  const history = lines(4 * MIB - 64).replaceAll('x\n', '\r\n')
  await printInPieces(host, machine, long.terminalId, history + END, pieceBytes)
  await empty.print(END)
  await ana.page.context().browser()?.close()

  // The long one first: it also pays for the view's first run.
  const value = await openingTime(ana.app, 'Long')
  const baseline = { name: 'without history', value: await openingTime(ana.app, 'Empty') }
  report({ name: `Opening 4 MiB of ${kind}`, value, unit: 'ms', atMost: 1000, baseline })
})

it('halted bridge', async () => {
  const { page, bridge } = await driving('echo ready; cat')
  const [offlineMs = 0] = await timeEach(1, async () => {
    bridge.child.kill('SIGSTOP')
    try {
      await page.getByText('Workbench is offline. Input is paused until it reconnects.').waitFor({ timeout: 120_000 })
      await page.keyboard.type('lost')
    } finally {
      bridge.child.kill('SIGCONT')
    }
  })
  report({ name: 'Halted bridge until the view says so', value: offlineMs / 1000, unit: 's', atLeast: 60, atMost: 92 })

  const [backMs = 0] = await timeEach(1, () => page.getByText('Keyboard on').waitFor({ timeout: 60_000 }))
  report({ name: 'Continued bridge until the keyboard is back', value: backMs, unit: 'ms', atMost: 5000 })
  await typeLine(page, 'back')
  await onScreen(page, /^back/)
})

async function driving(command: string) {
  const { ana, host } = await openTeam(['Ana'])
  const { bridge } = await runOnRealBridge(host, ana, { title: 'Bench', command })
  await openUnfiledTerminal(ana.page, 'Bench')
  await onScreen(ana.page, 'ready')
  await ana.page.getByText('Keyboard on').waitFor()
  return { page: ana.page, bridge }
}

async function bareEmulator(): Promise<Page> {
  const browser = await startBrowser()
  onTestFinished(() => browser.close())
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  const fileOf = (path: string) => fileURLToPath(import.meta.resolve(`@xterm/xterm/${path}`))
  await page.addScriptTag({ path: fileOf('lib/xterm.js') })
  await page.addStyleTag({ path: fileOf('css/xterm.css') })
  await page.evaluate(
    (address) => {
      const emulator = new (Reflect.get(window, 'Terminal'))({ cols: 120, rows: 30 })
      const socket = new WebSocket(address)
      emulator.open(document.body)
      emulator.onData((data: string) => socket.send(data))
      socket.onmessage = ({ data }) => emulator.write(data)
      emulator.focus()
    },
    await serveBareTerminal(ECHO),
  )
  await onScreen(page, 'ready')
  return page
}

/** Measured in the page, from the key's event to the frame that holds its echo. */
async function echoTimes(page: Page, letter: string): Promise<number[]> {
  const times = await page.evaluateHandle((echo) => {
    const rows = document.querySelector('.xterm-rows') ?? document.body
    const echoes = () => (rows.textContent ?? '').split(echo).length
    const taken: number[] = []
    let waiting: { since: number; echoes: number } | undefined
    addEventListener('keydown', ({ timeStamp }) => (waiting = { since: timeStamp, echoes: echoes() }), true)
    new MutationObserver(() => {
      if (!waiting || echoes() === waiting.echoes) return
      const { since } = waiting
      waiting = undefined
      // The emulator draws inside a frame, which is painted before the next task.
      setTimeout(() => taken.push(performance.now() - since))
    }).observe(rows, { childList: true, subtree: true })
    return taken
  }, letter)
  for (let key = 1; key <= KEYS; key++) {
    // Uneven, so that the keys don't fall in step with the frames.
    await page.keyboard.press(letter, { delay: 30 + (key % 17) })
    await page.waitForFunction(([taken, count]) => taken.length >= count, [times, key] as const, { polling: 10 })
  }
  return times.jsonValue()
}

/** Many at a time, in order on one connection: one by one, the small pieces would take minutes. */
async function printInPieces(host: TestHost, { token }: TestMachine, terminalId: string, text: string, size: number) {
  const client = new ConvexClient(host.url)
  const sending: Promise<unknown>[] = []
  for (let seq = 1; (seq - 1) * size < text.length; seq++) {
    const message = { v: 1, type: 'terminal_output', terminalId, seq, data: text.slice((seq - 1) * size, seq * size) }
    sending.push(client.mutation(api.bridge.send, { token, messages: [message] }))
    if (sending.length === 100) await Promise.all(sending.splice(0))
  }
  await Promise.all([...sending, client.mutation(api.bridge.heartbeat, { token })])
  await client.close()
}

/** Taken with the test detached: attached, it is sent a copy of every message, which takes longer than the opening. */
async function openingTime({ computer }: TestApp, title: string): Promise<number> {
  const page = await attachToWindow(computer)
  await (await unfiledTerminalButton(page, title)).evaluate(timeClick, END)
  await page.context().browser()?.close()
  await sleep(DETACHED_MS)
  const again = await attachToWindow(computer)
  const measured = await again.waitForFunction(() => performance.getEntriesByName('opening')[0]?.duration)
  const ms = await measured.jsonValue()
  await again.context().browser()?.close()
  return ms ?? Number.NaN
}

/** Runs in the page. */
function timeClick(button: HTMLElement, lastLine: string): void {
  performance.clearMeasures('opening')
  setTimeout(() => {
    const start = performance.now()
    const look = () => {
      const rows = document.querySelector('.xterm-rows')
      if (rows?.checkVisibility() && rows.textContent.includes(lastLine)) performance.measure('opening', { start })
      else requestAnimationFrame(look)
    }
    button.click()
    look()
  }, 1000)
}

async function whenDrawn(page: Page, text: string): Promise<number> {
  const isDrawn = (wanted: string) =>
    document.querySelector('.xterm-rows')?.textContent?.includes(wanted) ? Date.now() : 0
  return (await page.waitForFunction(isDrawn, text, { timeout: 120_000 })).jsonValue()
}

function lines(bytes: number): string {
  const line = (_: unknown, number: number) => `${String(number).padStart(7)} ${'some text '.repeat(7)}x\n`
  return Array.from({ length: Math.floor(bytes / 80) }, line).join('')
}
