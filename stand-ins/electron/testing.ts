import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { standInLog } from '../testing'
import { layDown } from './app'
import type { Setting } from './setting'

export interface ElectronCall {
  type: string
  args: unknown[]
}

/** An `electron` program for whoever gets its `env`, which may take itself for another system's. */
export async function standInElectron(origins: Setting['origins']) {
  const folder = mkdtempSync(join(tmpdir(), 'electron-'))
  const [program, log] = [join(folder, 'electron'), join(folder, 'log.jsonl')]
  const outfile = join(folder, 'program.mjs')
  await build({
    entryPoints: [join(import.meta.dirname, 'program.ts')],
    outfile,
    bundle: true,
    format: 'esm',
    platform: 'node',
  })
  const versions = `Object.defineProperty(process.versions,"electron",{value:"0"});process.execPath=${JSON.stringify(program)}`
  const asNode = `--import 'data:text/javascript,${versions}'`
  const lines = [
    '#!/bin/sh',
    `[ -n "$ELECTRON_RUN_AS_NODE" ] && exec '${process.execPath}' ${asNode} "$@"`,
    `exec '${process.execPath}' '${outfile}' "$@"`,
  ]
  writeFileSync(program, `${lines.join('\n')}\n`, { mode: 0o755 })
  return {
    env: (setting: Omit<Setting, 'program' | 'origins'> = {}) => ({
      // Nothing is drawn there: the window opens in a headless browser.
      DISPLAY: ':99',
      ELECTRON_OVERRIDE_DIST_PATH: folder,
      ELECTRON_STAND_IN: JSON.stringify({ ...setting, origins, program }),
      ELECTRON_STAND_IN_LOG: log,
    }),
    calls: standInLog<ElectronCall>(log),
    /** Has the running app hear an event of macOS, such as `activate` or `open-url`. */
    emit: (userData: string, event: string, ...args: unknown[]) => layDown(userData, { emit: [event, ...args] }),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}
