import { existsSync } from 'node:fs'
import { dirname, join, posix, resolve, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'
import { isInsideDesktopApp, SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { shQuoteIfNeeded } from '@varlo/protocol/quoting'
import type { Env } from './home'

// How other processes start this program. The desktop app's launchers run it on the app's own executable in script
// mode and name their folder in VARLO_BIN_DIR; without them it runs from its package.

/** Words to run directly, or one text for a shell. */
export type HookProgram = { exec: string[] } | { shell: string }

const ENTRY_SCRIPT = join('bin', 'varlo.js')

/** A hook's environment lacks the script-mode switch, so it must name the launcher, never the app's executable. */
export function hookProgram(env: Env, platform = process.platform): HookProgram {
  if (!env.VARLO_BIN_DIR) return { exec: [process.execPath, ...process.execArgv, entryScript()] }
  if (platform !== 'win32') return { exec: [posix.join(env.VARLO_BIN_DIR, 'varlo')] }
  // Only Claude Code's hook shell can start a launcher script there.
  return { shell: shQuoteIfNeeded(win32.join(env.VARLO_BIN_DIR, 'varlo').replaceAll('\\', '/')) }
}

/** An MCP client's environment lacks that switch too. */
export function mcpProgram(env: Env, platform = process.platform): string[] {
  if (!env.VARLO_BIN_DIR) return [process.execPath, join(packageFolder(), 'bin', 'varlo-mcp.js')]
  if (platform !== 'win32') return [posix.join(env.VARLO_BIN_DIR, 'varlo-mcp')]
  return ['cmd', '/c', ...wordsForCmd(win32.join(env.VARLO_BIN_DIR, 'varlo-mcp.cmd'))]
}

/** Clients put quotes around a path with blanks, and cmd takes them off the first word if it also has one of these. */
function wordsForCmd(path: string): string[] {
  if (!/[&()^]/.test(path)) return [path]
  return path.includes(' ') ? ['call', path] : [path.replace(/[&()^]/g, '^$&')]
}

export function keeperProgram(env: Env): { program: string; args: string[]; env: Env } {
  const script = (env.VARLO_BIN_DIR && process.argv[1]) || entryScript()
  return {
    program: process.execPath,
    args: [...process.execArgv, script],
    env: isInsideDesktopApp() ? { ...env, [SCRIPT_MODE]: '1' } : env,
  }
}

/** Hooks and the keeper are told the home, whatever environment and folder they are later run in. */
export function homeWords(env: Env): string[] {
  return env.VARLO_HOME ? ['--home', resolve(env.VARLO_HOME)] : []
}

export function skillsSource(env: Env): string {
  return join(env.VARLO_BIN_DIR ? dirname(env.VARLO_BIN_DIR) : packageFolder(), 'skills')
}

function entryScript(): string {
  return join(packageFolder(), ENTRY_SCRIPT)
}

/** This module lies at one depth as source and at another once it is bundled. */
function packageFolder(folder = dirname(fileURLToPath(import.meta.url))): string {
  if (existsSync(join(folder, ENTRY_SCRIPT))) return folder
  if (dirname(folder) === folder) throw new Error("This copy of varlo can't find its own files. Set VARLO_BIN_DIR.")
  return packageFolder(dirname(folder))
}
