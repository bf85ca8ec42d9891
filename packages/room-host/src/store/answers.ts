import { createCipheriv, createHash } from 'node:crypto'
import type { Sqlite } from './sqlite'

const PRUNE_BATCH = 5000
// A bridge sends dozens of mutations a second for each busy terminal: a week of their answers would be gigabytes.
const KEPT_REQUESTS = 10_000
const FORGET_EVERY = 256

/**
 * What one client session's mutations answered, kept in the same commit as their writes: a client that sends a
 * mutation again after a lost connection gets the old answer, and nothing happens twice.
 *
 * Answers hold new keys and tokens, so they are encrypted with the session's id, which only the client keeps.
 */
export class SessionAnswers {
  private readonly name: string
  private readonly key: Buffer
  private forgottenBelow: number | undefined

  constructor(
    private readonly sqlite: Sqlite,
    sessionId: string,
  ) {
    const digest = createHash('sha512').update(sessionId).digest()
    this.name = digest.toString('base64url', 0, 15)
    this.key = digest.subarray(32)
  }

  find(requestId: number): string | undefined {
    const stored = this.sqlite.text('SELECT answer FROM answers WHERE request = ?', this.request(requestId))
    if (stored !== undefined) return this.crypt(requestId, Buffer.from(stored, 'base64')).toString()
    this.forgottenBelow ??= this.newestRequest() - KEPT_REQUESTS
    if (requestId >= this.forgottenBelow) return undefined
    throw new Error('This mutation was sent again too late to tell whether it has happened.')
  }

  save(requestId: number, answer: string, now: number): void {
    const stored = this.crypt(requestId, Buffer.from(answer)).toString('base64')
    this.sqlite.run('INSERT INTO answers VALUES (?, ?, ?)', this.request(requestId), now, stored)
    if (requestId <= KEPT_REQUESTS || requestId % FORGET_EVERY !== 0) return
    const forgotten = [this.request(0), this.request(requestId - KEPT_REQUESTS)]
    this.sqlite.run('DELETE FROM answers WHERE request >= ? AND request < ?', ...forgotten)
  }

  private newestRequest(): number {
    const newest = 'SELECT request FROM answers WHERE request >= ? AND request < ? ORDER BY request DESC LIMIT 1'
    return Number.parseInt(this.sqlite.text(newest, this.name, `${this.name}~`)?.slice(this.name.length) ?? '0', 36)
  }

  private request(requestId: number): string {
    return this.name + requestId.toString(36).padStart(6, '0')
  }

  // In counter mode, encrypting and decrypting are the same.
  private crypt(requestId: number, bytes: Buffer): Buffer {
    const counter = Buffer.alloc(16)
    counter.writeDoubleBE(requestId)
    return createCipheriv('aes-256-ctr', this.key, counter).update(bytes)
  }
}

/** Deletes some of the oldest answers, and says whether to call again. */
export function pruneAnswers(sqlite: Sqlite, before: number): boolean {
  const oldest = sqlite.text('SELECT answered_at FROM answers ORDER BY rowid LIMIT 1')
  if (oldest === undefined || Number(oldest) >= before) return false
  const batch = `SELECT rowid FROM answers ORDER BY rowid LIMIT ${PRUNE_BATCH}`
  sqlite.run(`DELETE FROM answers WHERE rowid IN (${batch}) AND answered_at < ?`, before)
  return true
}
