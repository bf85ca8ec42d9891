import { createCipheriv, createHash } from 'node:crypto'
import type { Sqlite } from './sqlite'

const PRUNE_BATCH = 5000

/**
 * What one client session's mutations answered, kept in the same commit as their writes: a client that sends a
 * mutation again after a lost connection gets the old answer, and nothing happens twice.
 *
 * Answers hold new keys and tokens, so they are encrypted with the session's id, which only the client keeps.
 */
export class SessionAnswers {
  private readonly name: string
  private readonly key: Buffer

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
    return stored === undefined ? undefined : this.crypt(requestId, Buffer.from(stored, 'base64')).toString()
  }

  save(requestId: number, answer: string, now: number): void {
    const stored = this.crypt(requestId, Buffer.from(answer)).toString('base64')
    this.sqlite.run('INSERT INTO answers VALUES (?, ?, ?)', this.request(requestId), now, stored)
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
