import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { isBusy, retryWhileBusy } from '@varlo/protocol/node/whileBusy'

export const LOCK_WAIT_MS = 10_000
// A writer holds the lock for milliseconds, so this matters only when its process id went to another process.
export const LOCK_STALE_MS = 30_000
// A lock is empty between its making and its first write. One that stays so was left by a killed process.
const EMPTY_LOCK_STALE_MS = 2000

type Holder = { pid?: number; nonce?: unknown; at: number; isEmpty?: boolean }

/** The running bridge and any `varlo-bridge` command may write `bridge.json`; each holds this for its whole update. */
export async function withConfigLock<T>(
  home: string,
  action: () => Promise<T>,
  { waitMs = LOCK_WAIT_MS }: { waitMs?: number } = {},
): Promise<T> {
  await mkdir(home, { recursive: true, mode: 0o700 })
  const lock = join(home, 'bridge.json.lock')
  const own = await take(lock, Date.now() + waitMs)
  try {
    return await action()
  } finally {
    await removeIfHeldBy(lock, own)
  }
}

async function take(lock: string, deadline: number): Promise<Holder> {
  for (;;) {
    const own = await create(lock)
    if (own) return own
    const holder = await readHolder(lock)
    if (holder && isStale(holder)) await breakLock(lock, holder)
    else if (Date.now() >= deadline) throw lockedError(lock, holder)
    else await sleep(holder ? 10 + Math.random() * 20 : 2)
  }
}

async function create(path: string): Promise<Holder | undefined> {
  const holder = { pid: process.pid, nonce: randomUUID(), at: Date.now() }
  try {
    await writeFile(path, JSON.stringify(holder), { flag: 'wx', mode: 0o600 })
    return holder
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST' || isBusy(error)) return undefined
    throw error
  }
}

async function readHolder(path: string): Promise<Holder | undefined> {
  try {
    const text = await readFile(path, 'utf8')
    return parseHolder(text) ?? { at: (await stat(path)).mtimeMs, isEmpty: text === '' }
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT' || isBusy(error)) return undefined
    throw error
  }
}

function parseHolder(text: string): Holder | undefined {
  const saved = parseJson(text)
  if (!isRecord(saved) || typeof saved.pid !== 'number' || typeof saved.at !== 'number') return undefined
  const isSound = Number.isSafeInteger(saved.pid) && Number.isFinite(saved.at)
  return isSound ? { pid: saved.pid, nonce: saved.nonce, at: saved.at } : undefined
}

function isStale({ pid, at, isEmpty }: Holder): boolean {
  return Date.now() - at > (isEmpty ? EMPTY_LOCK_STALE_MS : LOCK_STALE_MS) || (pid !== undefined && !isRunning(pid))
}

/** Only the gate's holder removes a stale lock: a second breaker could remove the fresh one that took its place. */
async function breakLock(lock: string, stale: Holder): Promise<void> {
  const gate = `${lock}.break`
  const own = await create(gate)
  if (!own) {
    const breaker = await readHolder(gate)
    if (breaker && isStale(breaker)) await removeIfHeldBy(gate, breaker)
    return sleep(10)
  }
  try {
    await removeIfHeldBy(lock, stale)
  } finally {
    await removeIfHeldBy(gate, own)
  }
}

/** A holder that was too slow has lost its file to another, and must leave that one alone. */
async function removeIfHeldBy(path: string, { pid, nonce, at }: Holder): Promise<void> {
  const holder = await readHolder(path)
  if (!holder || holder.pid !== pid || holder.nonce !== nonce || holder.at !== at) return
  await retryWhileBusy(() => rm(path, { force: true }))
}

function lockedError(lock: string, holder?: Holder): Error {
  return new Error(
    `bridge.json is locked by process ${holder?.pid ?? 'unknown'}. If no varlo-bridge command is running, delete ${lock}.`,
  )
}
