import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { bundleProgram } from '../../scripts/lib/bundle.mjs'
import { ROOT } from '../../scripts/lib/steps.mjs'

const MAIN = fileURLToPath(new URL('src/main', import.meta.url))

const PROGRAMS = {
  'varlo-bridge': { script: 'packages/bridge/bin/varlo-bridge.js', isToldItsFolder: false },
  varlo: { script: 'packages/zozu-client/bin/varlo.js', isToldItsFolder: true },
  'varlo-mcp': { script: 'packages/zozu-client/bin/varlo-mcp.js', isToldItsFolder: true },
}

// From a launcher's folder: what to take off its end, and where the app's executable lies from there.
const INSTALLED_APPS = ['Contents/Resources/*}/Contents/MacOS/Varlo Roda', 'resources/*}/varlo-roda']
const INSTALLED_ON_WINDOWS = 'Varlo Roda.exe'

export default async function buildMain(out) {
  await bundleMain(out, {
    chromium: join(MAIN, 'chromiumMain.ts'),
    electron: join(MAIN, 'electronMain.ts'),
    browser: join(MAIN, 'browserMain.ts'),
    presentShell: join(MAIN, 'shell/presentShell.ts'),
  })
  cpSync(join(MAIN, '../renderer/icon.png'), join(out, 'notification.png'))
  // `varlo` looks for its skills beside the folder of its launcher. A link would lead a copy of this clone back here.
  cpSync(join(ROOT, 'packages/zozu-client/skills'), join(out, 'skills'), { recursive: true })
  for (const [name, program] of Object.entries(PROGRAMS)) writeLaunchers(out, name, program)
}

/** A main process for either shell. */
export async function bundleMain(outdir, entryPoints) {
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('VARLO_BUILD_'))
  const define = Object.fromEntries(settings.map(([name, value]) => [name, JSON.stringify(value)]))
  // Each by itself: together they would share their modules in a dozen files, which take longer to load than one.
  for (const [name, entryPoint] of Object.entries(entryPoints)) {
    await bundleProgram({ entryPoints: { [name]: entryPoint }, outdir, define })
  }
  // A sandboxed preload script must be one CommonJS file.
  await build({
    entryPoints: [join(MAIN, 'shell/electron/preload.ts')],
    outfile: join(outdir, 'preload.cjs'),
    bundle: true,
    format: 'cjs',
    external: ['electron'],
  })
}

/** `bin` goes on the PATH of terminals; the scripts in `programs` lead to where this clone builds each program. */
function writeLaunchers(out, name, { script, isToldItsFolder }) {
  for (const folder of ['bin', 'programs']) mkdirSync(join(out, folder), { recursive: true })
  const way = relative(join(out, 'programs'), join(ROOT, script)).replaceAll('\\', '/')
  writeFileSync(join(out, 'programs', `${name}.js`), `import '${way}'\n`)

  const forShell = [
    '#!/bin/sh',
    'self=$0',
    '[ -L "$self" ] && self=$(readlink -f "$self")',
    'case $self in /*) ;; *) self=$PWD/$self ;; esac',
    `bin=\${self%/*}`,
    ...(isToldItsFolder ? ['export VARLO_BIN_DIR="$bin"'] : []),
    `node='${process.execPath.replaceAll("'", "'\\''")}'`,
    '[ -x "$node" ] || node=node',
    // An installed app brings the only Node that is sure to be there.
    `for app in ${INSTALLED_APPS.map((place) => `"\${bin%/${place}"`).join(' ')}; do`,
    '[ -f "$app" ] && [ -x "$app" ] && node=$app && export ELECTRON_RUN_AS_NODE=1 && break',
    'done',
    `exec "$node" "$bin/../programs/${name}.js" "$@"`,
  ]
  writeFileSync(join(out, 'bin', name), `${forShell.join('\n')}\n`, { mode: 0o755 })
  if (process.platform !== 'win32') return
  const node = relative(join(out, 'bin'), process.execPath)
  writeFileSync(join(out, 'bin', `${name}.cmd`), windowsLauncher(name, node, isToldItsFolder))
}

/**
 * cmd reads this file in an old code page, so no path in it may have other letters than English. Nothing is in brackets:
 * one in a path would end them.
 */
export function windowsLauncher(name, node, isToldItsFolder) {
  const way = (isAbsolute(node) ? '' : '%~dp0') + node.replaceAll('%', '%%')
  const lines = [
    '@echo off',
    'setlocal',
    ...(isToldItsFolder ? ['set "VARLO_BIN_DIR=%~dp0"'] : []),
    // By its bare name, cmd would first look for it in the folder in which an agent works.
    'for %%i in (node.exe) do set "VARLO_RUNTIME=%%~$PATH:i"',
    ...(/^[ -~]*$/.test(node) ? [`if exist "${way}" set "VARLO_RUNTIME=${way}"`] : []),
    // An installed app lies above its resources.
    `for %%i in (..\\.. ..\\..\\.. ..\\..\\..\\..) do if exist "%~dp0%%i\\${INSTALLED_ON_WINDOWS}" set "VARLO_RUNTIME=%~dp0%%i\\${INSTALLED_ON_WINDOWS}" & set "ELECTRON_RUN_AS_NODE=1"`,
    'if not defined VARLO_RUNTIME echo Node.js is missing: it is not on PATH. 1>&2 & exit /b 1',
    `"%VARLO_RUNTIME%" "%~dp0..\\programs\\${name}.js" %*`,
  ]
  return `${lines.join('\r\n')}\r\n`
}
