import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export function codexHomeOf(env: Record<string, string | undefined>): string {
  return env.CODEX_HOME || join(homedir(), '.codex')
}

/** An interactive Codex serves every client of its home here. */
export function controlSocket(codexHome: string): string {
  return join(codexHome, 'app-server-control', 'app-server-control.sock')
}

export function hasControlSocket(codexHome: string): boolean {
  return existsSync(controlSocket(codexHome))
}
