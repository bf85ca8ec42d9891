import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { gzipSync } from 'node:zlib'
import { api } from '@varlo/backend/api'
import { signUp } from '@varlo/backend/testing'
import { it } from 'vitest'
import { openSettings, openTeam } from '../apps/desktop/e2e/support'
import { percentile, report } from './figures'
import { whenPainted } from './painting'

const PAGES = fileURLToPath(new URL('../apps/desktop/dist/renderer', import.meta.url))
const JOINERS = 15

it("the window's first script", () => {
  // The entry, and every chunk that the page loads with it.
  const named = readFileSync(join(PAGES, 'index.html'), 'utf8').match(/assets\/[^"]+\.js/g) ?? []
  const kilobytes = (files: string[]) =>
    files.reduce((sum, file) => sum + gzipSync(readFileSync(join(PAGES, file))).length, 0) / 1000
  const all = readdirSync(join(PAGES, 'assets')).filter((name) => /\.m?js$/.test(name))
  report({
    name: 'first script of the window, compressed',
    value: named.length > 0 ? kilobytes(named) : Number.POSITIVE_INFINITY,
    unit: 'KB',
    atMost: 250,
    baseline: { name: 'all its scripts', value: kilobytes(all.map((name) => `assets/${name}`)) },
  })
})

it('a new member, in the window of whoever invited them', async () => {
  const { host, ana } = await openTeam(['Ana'])
  await openSettings(ana.page, 'Members')
  const samples = { listed: [] as number[], answered: [] as number[] }
  for (let count = 0; count < JOINERS; count++) {
    const joiner = await signUp(host, `Joiner${count}`)
    const { token } = await ana.mutation(api.invites.create, { email: joiner.email, role: 'member', sendEmail: false })
    const painted = await whenPainted(ana.page, '.members-table', joiner.name)
    const acceptedAt = Date.now()
    await joiner.mutation(api.invites.accept, { token })
    samples.answered.push(Date.now() - acceptedAt)
    samples.listed.push((await painted()) - acceptedAt)
  }
  report({
    name: 'accepting an invite until another window lists the member, slowest',
    value: percentile(samples.listed, 100),
    unit: 'ms',
    atMost: 1000,
    baseline: { name: "the room's answer", value: percentile(samples.answered, 100) },
  })
})
