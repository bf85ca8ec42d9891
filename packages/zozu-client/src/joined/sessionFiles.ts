import { readdirSync, readFileSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunHearing } from '@varlo/protocol'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { cliHome, type Env } from '../home'
import type { HookBlock } from './hookBlock'

// Hooks, waiters, the keeper and the session's commands share these files without a lock: each is replaced whole, and
// one that is missing or damaged reads as its empty value.

/** Who hands a session its messages: its hooks, `varlo-mcp`, the keeper through Codex's app server, or nobody. */
export type Via = 'hooks' | 'channel' | 'codex' | 'inbox'

export interface RecordedHooks {
  file: string
  block: HookBlock
  /** A join made the file, so the last session to leave deletes it unless it holds something else. */
  created: boolean
  /** The file's text before any join changed it, so that leaving can also put back its layout. */
  original?: string
}

export interface JoinedSession {
  url: string
  /** The run's token. Whoever holds an older one knows by it that the session has joined again. */
  token: string
  runId?: string
  label: string
  teamId?: string
  team?: string
  harness: string
  sessionRef: string
  hearing: RunHearing
  via: Via
  heartbeatMs: number
  /** Its exit ends the run, and only its descendants may act as the session. */
  harnessPid?: number
  codexHome?: string
  /** The key of the session that its environment named, which may be that of another: of an agent built on Claude Code. */
  madeIn?: string
  joinedAt: number
  hooks?: RecordedHooks
}

/** A joined session and where its files lie. */
export interface Join {
  env: Env
  key: string
  session: JoinedSession
}

export interface Turn {
  turn: 'working' | 'idle'
  /** Only the newest waiter may take messages. */
  waiterId?: string
}

/** How often messages have woken the session in a row, and when they last did. */
export interface Wakes {
  count: number
  at: number
}

const FILE_KINDS = ['json', 'turn', 'wakes', 'waiting', 'keeper'] as const
const MAX_KEY_PART_CHARS = 160

type FileKind = (typeof FILE_KINDS)[number]

/** Both parts come from outside, and the key becomes a file's name. */
export function sessionKey(harness: string, sessionRef: string): string {
  return [harness, sessionRef].map(asFileName).join('-')
}

export function asFileName(text: string): string {
  return text.replace(/[^\w.-]/g, '_').slice(0, MAX_KEY_PART_CHARS)
}

export function saveJoined(env: Env, key: string, session: JoinedSession): Promise<void> {
  return write(env, key, 'json', `${JSON.stringify(session, null, 2)}\n`)
}

export function readJoined(env: Env, key: string): Join | undefined {
  const session = parseJson(read(env, key, 'json'))
  return isJoinedSession(session) ? { env, key, session } : undefined
}

/** False once the session has left, or joined again. */
export function isStillJoined({ env, key, session }: Join): boolean {
  return readJoined(env, key)?.session.token === session.token
}

export function listJoined(env: Env): Join[] {
  try {
    const records = readdirSync(joinedDir(env)).filter((name) => name.endsWith('.json'))
    return records.flatMap((name) => readJoined(env, name.slice(0, -'.json'.length)) ?? [])
  } catch {
    return []
  }
}

export function readTurn(env: Env, key: string): Turn {
  const saved = parseJson(read(env, key, 'turn'))
  if (!isRecord(saved) || (saved.turn !== 'working' && saved.turn !== 'idle')) return { turn: 'working' }
  return { turn: saved.turn, waiterId: typeof saved.waiterId === 'string' ? saved.waiterId : undefined }
}

export function writeTurn(env: Env, key: string, turn: Turn): Promise<void> {
  return write(env, key, 'turn', JSON.stringify(turn))
}

export function readWakes(env: Env, key: string): Wakes {
  const saved = parseJson(read(env, key, 'wakes'))
  if (!isRecord(saved) || typeof saved.count !== 'number' || typeof saved.at !== 'number') return { count: 0, at: 0 }
  return { count: saved.count, at: saved.at }
}

export function writeWakes(env: Env, key: string, wakes: Wakes): Promise<void> {
  return write(env, key, 'wakes', JSON.stringify(wakes))
}

/** Nothing while the keeper hasn't said, or no longer runs to say more. That is not the same as 0. */
export function readWaiting(env: Env, key: string): number | undefined {
  const [count, keeperPid] = [parseJson(read(env, key, 'waiting')), readKeeperPid(env, key)]
  return typeof count === 'number' && keeperPid && isRunning(keeperPid) ? count : undefined
}

export function writeWaiting(env: Env, key: string, waiting: number): Promise<void> {
  return write(env, key, 'waiting', String(waiting))
}

export function forgetWaiting(env: Env, key: string): Promise<void> {
  return rm(pathOf(env, key, 'waiting'), { force: true })
}

export function readKeeperPid(env: Env, key: string): number | undefined {
  const pid = Number(read(env, key, 'keeper'))
  return Number.isInteger(pid) && pid > 0 ? pid : undefined
}

export function writeKeeperPid(env: Env, key: string, pid: number): Promise<void> {
  return write(env, key, 'keeper', String(pid))
}

export async function removeJoinedFiles(env: Env, key: string): Promise<void> {
  for (const kind of FILE_KINDS) await rm(pathOf(env, key, kind), { force: true })
}

function isJoinedSession(value: unknown): value is JoinedSession {
  return isRecord(value) && typeof value.token === 'string' && typeof value.url === 'string'
}

function read(env: Env, key: string, kind: FileKind): string {
  try {
    return readFileSync(pathOf(env, key, kind), 'utf8')
  } catch {
    return ''
  }
}

async function write(env: Env, key: string, kind: FileKind, text: string): Promise<void> {
  // Most hooks only read, and the agent waits for every one of them to start.
  const { replaceFile } = await import('@varlo/protocol/node/replaceFile')
  await mkdir(joinedDir(env), { recursive: true, mode: 0o700 })
  await replaceFile(pathOf(env, key, kind), text, 0o600)
}

function pathOf(env: Env, key: string, kind: FileKind): string {
  return join(joinedDir(env), `${key}.${kind}`)
}

function joinedDir(env: Env): string {
  return join(cliHome(env), 'joined')
}
