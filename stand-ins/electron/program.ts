// What the `electron` program does: it runs the app's main script, which finds our module under Electron's name.
import { existsSync } from 'node:fs'
import Module, { register } from 'node:module'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type Electron from 'electron'
import { app, VERSION } from './app'
import * as desktop from './desktop'
import type { Fitting } from './fitting'
import { ipcMain } from './ipc'
import { protocol } from './protocol'
import { session } from './session'
import { SETTING } from './setting'
import { BrowserWindow } from './window'

type Electrons = { [Name in keyof typeof Electron]?: Fitting<(typeof Electron)[Name]> }

const { Menu, ...parts } = desktop
const electron = { BrowserWindow, Menu, session, ...({ app, ipcMain, protocol, ...parts } satisfies Electrons) }

const NAME = Symbol.for('electron')
Object.defineProperty(globalThis, NAME, { value: electron })
const exported = Object.keys(electron).map((name) => `export const ${name} = electron.${name}`)
const source = `const electron = globalThis[Symbol.for('electron')]\nexport default electron\n${exported.join('\n')}`
const hooks = `
const address = ${JSON.stringify(`data:text/javascript,${encodeURIComponent(source)}`)}
export const resolve = (name, context, next) =>
  name === 'electron' ? { url: address, shortCircuit: true } : next(name, context)`
register(`data:text/javascript,${encodeURIComponent(hooks)}`)
const loader = Module as unknown as { _load(name: string, ...rest: unknown[]): unknown }
const load = loader._load
loader._load = (name, ...rest) => (name === 'electron' ? electron : load(name, ...rest))

Object.assign(process, { execPath: SETTING.program, type: 'browser', resourcesPath: dirname(SETTING.program) })
Object.defineProperty(process.versions, 'electron', { value: VERSION, enumerable: true })
Object.defineProperty(process.versions, 'chrome', { value: '150.0.0.0', enumerable: true })
if (SETTING.platform) Object.defineProperty(process, 'platform', { value: SETTING.platform })
process.argv = [SETTING.program, ...process.argv.slice(2)]

const script = process.argv.slice(1).find((word) => !word.startsWith('-'))
if (process.argv.includes('--version') || !script || !existsSync(script)) console.log(`v${VERSION}`)
else {
  const folder = dirname(resolve(script))
  app.setAppPath(SETTING.isPackaged ? dirname(folder) : folder)
  // An installed app knows its own script.
  if (SETTING.isPackaged) process.argv.splice(process.argv.indexOf(script), 1)
  await import(pathToFileURL(resolve(script)).href)
  app.becomeReady()
}
