import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { cutToBytes } from './logLine'

const MAX_BYTES = 5 * 1024 * 1024
const OLD_FILES_KEPT = 4

/** Writes at once, so that the last lines before a crash are in the file. */
export class RotatingFile {
  readonly path: string
  private size: number

  constructor(
    folder: string,
    name: string,
    private readonly maxBytes = MAX_BYTES,
    private readonly keep = OLD_FILES_KEPT,
  ) {
    mkdirSync(folder, { recursive: true })
    this.path = join(folder, name)
    this.size = statSync(this.path, { throwIfNoEntry: false })?.size ?? 0
  }

  write(line: string): void {
    this.append(this.asLine(line))
  }

  append(text: string): void {
    if (text === '') return
    const chunk = Buffer.from(Buffer.byteLength(text) > this.maxBytes ? this.asLine(text) : text)
    if (this.size > 0 && this.size + chunk.length > this.maxBytes) this.rotate()
    appendFileSync(this.path, chunk, { mode: 0o600 })
    this.size += chunk.length
  }

  /** The newest lines, oldest first. */
  tail(count: number): string[] {
    const newest = lastLines(this.path, count)
    return [...lastLines(`${this.path}.1`, count - newest.length), ...newest]
  }

  private asLine(text: string): string {
    return `${cutToBytes(text, this.maxBytes - 1)}\n`
  }

  private rotate(): void {
    rotateFiles(this.path, this.keep)
    this.size = 0
  }
}

export function pipeToRotating(stream: Readable, file: RotatingFile): void {
  // With an encoding the stream itself keeps a character together that two chunks split.
  stream.setEncoding('utf8').on('data', (text: string) => {
    try {
      file.append(text)
    } catch {
      // A full disk costs this chunk, not the app.
    }
  })
}

function rotateFiles(path: string, keep: number): void {
  const numbered = (age: number) => (age === 0 ? path : `${path}.${age}`)
  rmSync(numbered(keep), { force: true })
  for (let age = keep - 1; age >= 0; age--) {
    if (existsSync(numbered(age))) renameSync(numbered(age), numbered(age + 1))
  }
}

function lastLines(path: string, count: number): string[] {
  if (count <= 0 || !existsSync(path)) return []
  const text = readFileSync(path, 'utf8').trimEnd()
  return text === '' ? [] : text.split('\n').slice(-count)
}
