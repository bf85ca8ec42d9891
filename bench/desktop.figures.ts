/*
 * Times the desktop app from outside, through its processes, its log and its page: first launch, a
 * later launch of a signed-in person, quitting, and the cost of a log call. Each helper starts or
 * stops real processes and returns milliseconds for one run, and the tests take percentiles of
 * these. Launches are compared with the same kind of browser opening an empty page, quitting with
 * a window that answers at once, and logging with a plain append to a file.
 */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { it } from 'vitest'
import {
  attachToWindow,
  freshComputer,
  openApp,
  openHost,
  openTeam,
  SILENT_PAGE,
  stillRunning,
  TestApp,
  waitFor,
} from '../apps/desktop/e2e/support'
import { log, startLogging } from '../apps/desktop/src/main/log/log'
import { findBrowser } from '../apps/desktop/src/main/shell/presentShell'
import { percentile, report, timeEach } from './figures'

const ROUNDS = 5
const SETTLING_MS = 3000
const LOG_CALLS = 20_000

it('starting', async () => {
  const samples = { page: [] as number[], card: [] as number[], bare: [] as number[] }
  // The three kinds of start take turns, so a machine that slows down during the test affects them
  // alike.
  for (let round = 0; round < ROUNDS; round++) {
    samples.page.push(await untilPageRuns())
    samples.card.push(await untilSignInCard())
    samples.bare.push(await untilBareBrowserPageRuns())
  }
  const baseline = { name: 'the browser alone, with an empty page', value: percentile(samples.bare, 50) }
  const shared = { unit: 'ms', baseline }
  report({
    name: "first launch until the window's page runs",
    value: percentile(samples.page, 50),
    atMost: 1500,
    ...shared,
  })
  report({
    name: 'first npm start until the sign-in card',
    value: percentile(samples.card, 50),
    atMost: 3000,
    ...shared,
  })
})

it('returning', async () => {
  // Only managed computers name further certificates, and Node reads them all before its first line.
  const { ana } = await openTeam(['Ana'], { env: { NODE_EXTRA_CA_CERTS: undefined } })
  // The team was opened to sign the person in. The app has to be closed before the rounds, which
  // launch it again on the same computer.
  await ana.app.quit()
  const samples = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    samples.bare.push(await untilBareBrowserPageRuns())
    samples.ours.push(await untilInbox(ana.app))
  }
  const bare = percentile(samples.bare, 50)
  // Given as a ratio: 600 ms against 400 ms for the empty page is 1.5, within 1.7.
  report({
    name: 'launch until a signed-in person sees their Inbox',
    value: percentile(samples.ours, 50) / bare,
    unit: 'times an empty page',
    atMost: 1.7,
    baseline: { name: 'the browser alone, with an empty page', value: bare, unit: 'ms' },
  })
})

it('quitting', async () => {
  const host = await openHost()
  const { ana } = await makeTeam(host, ['Ana'])
  const app = await openApp({ host, bridge: true, env: SILENT_PAGE })
  const { code } = await ana.mutation(api.machines.createPairingCode, { name: 'Studio' })
  await app.page.evaluate((given) => varlo?.pairThisComputer?.(given), code)
  // Quitting is timed only once the bridge runs, so that ending it is part of the work.
  await waitFor('the bridge', () => app.log('bridge.log').includes('Bridge running.'))
  const silent = await untilAllIsGone(app)

  await app.start()
  // The page now answers as soon as it is told of the quit. `void` keeps the result of the
  // registration from being passed back out of the page.
  await app.page.evaluate(() => void varlo?.onAppQuitting?.(() => varlo?.quitReady?.()))
  const baseline = { name: 'with a window that answers', value: await untilAllIsGone(app) }
  // The window is given 2,000 ms; ending it and the bridge comes after that.
  report({
    name: 'quit with a silent window until every process is gone',
    value: silent,
    unit: 'ms',
    atMost: 2500,
    baseline,
  })
})

it('logging', async () => {
  const logsDir = temporaryFolder()
  startLogging({ logsDir, isDevelopment: false })
  const calls = await timeEach(LOG_CALLS, (count) =>
    log.info('bridge', 'exited', { count, signal: 'SIGTERM', ok: true }),
  )
  // The baseline writes 80 characters and a line break into the same folder, so both are measured
  // on the same disk.
  const appends = await timeEach(LOG_CALLS, () => appendFileSync(join(logsDir, 'bare'), `${'x'.repeat(80)}\n`))
  // Milliseconds become microseconds: a median of 0.02 ms is shown as 20.
  const baseline = { name: 'appending a line', value: percentile(appends, 50) * 1000 }
  report({ name: 'a log call', value: percentile(calls, 50) * 1000, unit: 'µs', atMost: 50, baseline })
})

async function untilPageRuns(): Promise<number> {
  const app = new TestApp(freshComputer())
  const startedAt = Date.now()
  // The end is the time written at the start of the log line and not the moment this process
  // noticed it, so polling adds nothing. That time is a date, which is why the start is taken with
  // `Date.now()`.
  const ranAt = await app.launch().waitFor('the page', () => /^(\S+) .* window started/m.exec(app.log())?.[1])
  await app.computer.close()
  return Date.parse(ranAt) - startedAt
}

/** As the page itself notes it: its largest text is the Inbox's. */
async function untilInbox(app: TestApp): Promise<number> {
  const startedAt = Date.now()
  // The log still holds earlier launches. Searching from its present length finds only the line
  // that this launch writes.
  const logged = app.log().length
  const main = app.launch()
  await main.waitFor('the page', () => app.log().includes('[window] loaded', logged))
  // The browser reports a new entry whenever something larger is painted, so the page gets time to
  // finish before the last one is taken. The wait is not in the result, which comes from the
  // entry's own time.
  await sleep(SETTLING_MS)
  const page = await attachToWindow(app.computer)
  const shownAt = await page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        // `buffered` also delivers the entries from before this observer existed; without it,
        // paints that are already over would be missed.
        new PerformanceObserver((list) => {
          const last = list.getEntries().at(-1) as (PerformanceEntry & { element?: Element }) | undefined
          // If the largest element lies outside the Inbox, the result is NaN and not the time of
          // some other view. `timeOrigin` turns the page's own clock into a date that can be
          // compared with `startedAt`.
          resolve(last?.element?.closest('.inbox') ? performance.timeOrigin + last.startTime : Number.NaN)
        }).observe({ type: 'largest-contentful-paint', buffered: true })
      }),
  )
  await main.kill()
  return shownAt - startedAt
}

/** Includes the time that it takes to attach to the window. */
async function untilSignInCard(): Promise<number> {
  const app = new TestApp(freshComputer())
  const startedAt = performance.now()
  const start = app.computer.run('npm', ['start', '--', ...app.computer.appArguments])
  await start.waitFor('the page', () => app.log().includes('[window] loaded'))
  // The name field stands for the card: once it is visible, the card is too.
  await (await attachToWindow(app.computer)).getByLabel('Name').waitFor()
  const tookMs = performance.now() - startedAt
  await app.computer.close()
  return tookMs
}

async function untilBareBrowserPageRuns(): Promise<number> {
  const computer = freshComputer()
  const page = join(computer.folder, 'page.html')
  // The script's message is the signal. Logging to stderr, switched on below, brings it into the
  // browser's output, where the wait finds it.
  appendFileSync(page, '<script>console.log("page runs")</script>')
  const switches = [
    '--headless=new',
    '--no-sandbox',
    '--no-first-run',
    '--enable-logging=stderr',
    '--password-store=basic',
  ]
  const startedAt = performance.now()
  const browser = computer.run(findBrowser() ?? '', [
    ...switches,
    `--user-data-dir=${computer.dataFolder}`,
    `--app=${pathToFileURL(page)}`,
  ])
  await browser.waitFor('the page', () => browser.output.includes('page runs'))
  const tookMs = performance.now() - startedAt
  await computer.close()
  return tookMs
}

async function untilAllIsGone(app: TestApp): Promise<number> {
  // The ids are collected while the app still runs, since they can't be gathered from it once it
  // has quit.
  const pids = app.main.processIds()
  const startedAt = performance.now()
  await app.quit()
  await waitFor('every process to end', () => stillRunning(pids).length === 0)
  return performance.now() - startedAt
}
