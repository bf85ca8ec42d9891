import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { gzipSync } from 'node:zlib'
import { it } from 'vitest'
import { report } from './figures'

const PAGES = fileURLToPath(new URL('../apps/desktop/dist/renderer', import.meta.url))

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
    atMost: 600,
    baseline: { name: 'all its scripts', value: kilobytes(all.map((name) => `assets/${name}`)) },
  })
})
