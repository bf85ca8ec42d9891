import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { cliHome, type Env } from '../home'
import { asFileName } from './sessionFiles'

// By this file `varlo join` learns that an MCP server runs a Claude Code session's channel. Without it a session only
// hears in another way, so no failure here is worth reporting.

export function announceChannel(env: Env, sessionRef: string, pid = process.pid): void {
  const file = channelFile(env, sessionRef)
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    writeFileSync(file, String(pid), { mode: 0o600 })
  } catch {}
}

/** A server that has taken our place keeps its announcement. */
export function forgetChannel(env: Env, sessionRef: string): void {
  try {
    if (announcedChannel(env, sessionRef) === process.pid) rmSync(channelFile(env, sessionRef))
  } catch {}
}

/** The server's process, if it still runs. */
export function announcedChannel(env: Env, sessionRef: string): number | undefined {
  try {
    const pid = Number(readFileSync(channelFile(env, sessionRef), 'utf8'))
    return Number.isInteger(pid) && pid > 0 && isRunning(pid) ? pid : undefined
  } catch {
    return undefined
  }
}

function channelFile(env: Env, sessionRef: string): string {
  return join(cliHome(env), 'channels', asFileName(sessionRef))
}
