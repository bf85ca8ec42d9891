import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { it, onTestFinished } from 'vitest'
import { freshComputer, openHost, TestApp } from '../apps/desktop/e2e/support'
import { buildWith } from '../apps/desktop/e2e/support/buildWith'
import { sha512OfFile } from '../apps/desktop/src/main/updates/signature'
import { startCollector } from '../stand-ins/reports/testing'
import { percentile, report } from './figures'
import { firstScripts } from './firstScripts'

const ROUNDS = 7
const INSTALLER_BYTES = 300e6

it('checking an installer', async () => {
  const installer = join(temporaryFolder(), 'installer')
  writeFileSync(installer, '')
  truncateSync(installer, INSTALLER_BYTES)
  const before = process.memoryUsage.rss()
  let most = before
  const watching = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss())
  }, 5)
  await sha512OfFile(installer)
  clearInterval(watching)
  report({ name: 'memory for the digest of a 300 MB installer', value: (most - before) / 1e6, unit: 'MB', atMost: 100 })
})

it('a build that reports', async () => {
  const collector = await startCollector()
  onTestFinished(collector.stop)
  const build = await buildWith('reporting', collector.buildSettings)
  const host = await openHost()
  const samples = { plain: [] as number[], reporting: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    samples.plain.push(await untilSignInCard(new TestApp(freshComputer({ host }))))
    samples.reporting.push(await untilSignInCard(new TestApp(freshComputer({ host }), build)))
  }
  const plain = percentile(samples.plain, 50)
  report({
    name: 'what reports and usage data add to a launch',
    value: percentile(samples.reporting, 50) - plain,
    unit: 'ms',
    atMost: 100,
    baseline: { name: 'a launch without them', value: plain },
  })

  const { needed } = firstScripts(join(build, 'renderer'))
  report({ name: 'first script of such a window, compressed', value: needed, unit: 'KB', atMost: 250 })
})

/** By the log, which says when the window has learnt that nobody is signed in. */
async function untilSignInCard(app: TestApp): Promise<number> {
  const startedAt = Date.now()
  const shownAt = await app
    .launch()
    .waitFor('the card', () => /^(\S+) .*\[renderer:auth] signed out/m.exec(app.log())?.[1])
  await app.computer.close()
  return Date.parse(shownAt) - startedAt
}
