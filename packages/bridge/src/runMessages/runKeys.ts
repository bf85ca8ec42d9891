import { randomBytes } from 'node:crypto'
import type { BridgePart } from '../sharing/part'

export const RUN_KEY_PREFIX = 'vrt_'
/** How long a key works after its thread's turn has ended. */
export const RUN_KEY_MS = 3_600_000
export const RUN_KEY_MAX_MS = 12 * RUN_KEY_MS
const KEYS_PER_THREAD = 8
const KEYS_PER_BRIDGE = 256

const RUN_KEY = /vrt_[\w-]{8,}/g
const HIDDEN_SECRET = '[hidden]'
const HIDDEN_RUN_KEY = RUN_KEY_PREFIX + HIDDEN_SECRET

type RunKeyRecord = { threadId: string; madeAt: number; expiresAt: number; isLapsed: boolean }

/**
 * A run in an agent thread has no terminal to prove itself with, so it posts with a key from its last delivery. Anyone
 * who sees the run can read its thread, so the room must never get a key, whole or in part.
 */
export class RunKeys implements BridgePart {
  /** Oldest first, which is also the order in which they expire. */
  private readonly keys = new Map<string, RunKeyRecord>()
  private readonly byThread = new Map<string, Set<string>>()
  private readonly workedUntil = new Map<string, number | 'now'>()
  private secrets: RegExp | undefined

  make(threadId: string): string {
    const now = Date.now()
    const threadKeys = this.byThread.get(threadId) ?? new Set()
    this.dropOldest(this.keys.keys(), (key) => (this.keys.get(key)?.expiresAt ?? 0) <= now)
    this.dropOldest(threadKeys, () => threadKeys.size >= KEYS_PER_THREAD)
    this.dropOldest(this.keys.keys(), () => this.keys.size >= KEYS_PER_BRIDGE)
    const key = RUN_KEY_PREFIX + randomBytes(24).toString('base64url')
    this.keys.set(key, { threadId, madeAt: now, expiresAt: now + RUN_KEY_MAX_MS, isLapsed: false })
    this.byThread.set(threadId, threadKeys.add(key))
    this.secrets = undefined
    return key
  }

  check(key: unknown): 'unknown' | 'expired' | { threadId: string } {
    const record = typeof key === 'string' ? this.keys.get(key) : undefined
    if (!record) return 'unknown'
    if (this.works(record)) return { threadId: record.threadId }
    this.drop(String(key))
    return 'expired'
  }

  drop(key: string): void {
    const record = this.keys.get(key)
    if (!record) return
    this.keys.delete(key)
    const threadKeys = this.byThread.get(record.threadId)
    threadKeys?.delete(key)
    if (threadKeys?.size === 0) this.byThread.delete(record.threadId)
    this.secrets = undefined
  }

  forget(threadId: string): void {
    for (const key of this.byThread.get(threadId) ?? []) this.drop(key)
    this.workedUntil.delete(threadId)
  }

  threadWorks(threadId: string, isWorking: boolean): void {
    if (isWorking === (this.workedUntil.get(threadId) === 'now')) return
    // A key that died while its thread idled stays dead when the work goes on.
    for (const key of this.byThread.get(threadId) ?? []) {
      const record = this.keys.get(key)
      if (record && !this.works(record)) record.isLapsed = true
    }
    this.workedUntil.set(threadId, isWorking ? 'now' : Date.now())
  }

  clear(): void {
    for (const table of [this.keys, this.byThread, this.workedUntil]) table.clear()
    this.secrets = undefined
  }

  stopSharing(): void {
    this.clear()
  }

  close(): void {
    this.clear()
  }

  /** Hides whatever is shaped like a key, and the secret part of a held one wherever it stands. */
  hide(text: string): string {
    const hidden = text.includes(RUN_KEY_PREFIX) ? text.replace(RUN_KEY, HIDDEN_RUN_KEY) : text
    if (this.keys.size === 0) return hidden
    this.secrets ??= new RegExp([...this.keys.keys()].map((key) => key.slice(RUN_KEY_PREFIX.length)).join('|'), 'g')
    return hidden.replace(this.secrets, HIDDEN_SECRET)
  }

  hideIn<Value>(value: Value): Value {
    const text: string | undefined = JSON.stringify(value)
    const hidden = text && this.hide(text)
    return hidden === undefined || hidden === text ? value : JSON.parse(hidden)
  }

  private dropOldest(keys: Iterable<string>, mustGo: (key: string) => boolean): void {
    for (const key of keys) {
      if (!mustGo(key)) return
      this.drop(key)
    }
  }

  private works({ threadId, madeAt, expiresAt, isLapsed }: RunKeyRecord): boolean {
    const now = Date.now()
    if (isLapsed || now >= expiresAt) return false
    const workedUntil = this.workedUntil.get(threadId) ?? 0
    return workedUntil === 'now' || now - Math.max(madeAt, workedUntil) < RUN_KEY_MS
  }
}
