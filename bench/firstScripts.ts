import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'

const STATIC_IMPORT = /(?:from|import)\s*["']\.\/([^"']+\.js)["']/g

/** What a built window has to read before it runs, and what its page names beyond that for the first view. */
export function firstScripts(pages: string) {
  const page = readFileSync(join(pages, 'index.html'), 'utf8')
  const entry = /<script[^>]* src="\/assets\/([^"]+)"/.exec(page)?.[1]
  if (!entry) throw new Error("The window's page has no script.")
  const read = (name: string) => readFileSync(join(pages, 'assets', name), 'utf8')
  const needed = new Set([entry])
  for (const name of needed) for (const [, imported = ''] of read(name).matchAll(STATIC_IMPORT)) needed.add(imported)
  const named = [...page.matchAll(/assets\/([^"]+\.js)/g)].map(([, name = '']) => name)
  const kilobytes = (names: Iterable<string>) =>
    [...names].reduce((sum, name) => sum + gzipSync(read(name)).length, 0) / 1000
  return { needed: kilobytes(needed), firstView: kilobytes(named.filter((name) => !needed.has(name))) }
}
