import { homedir } from 'node:os'
import { join } from 'node:path'

export type Env = Record<string, string | undefined>

export function cliHome(env: Env): string {
  return env.VARLO_HOME || join(homedir(), '.varlo-zozu')
}

export function withHome(env: Env, home: string | undefined): Env {
  return home ? { ...env, VARLO_HOME: home } : env
}
