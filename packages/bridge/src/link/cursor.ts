import { createHash } from 'node:crypto'
import { closeSync, constants, openSync, readFileSync, writeSync } from 'node:fs'

const SAVE_AFTER_MS = 5000
// Of one length, so that each number covers the one before.
const NUMBER_LENGTH = 16

type CursorPlace = {
  /** The small file that takes each number at once. */
  path: string
  token: string
  /** What `bridge.json` says. */
  saved?: number
  /** Brings that up to date, in its own time. */
  save(afterSeq: number): Promise<unknown>
}

/**
 * The number of the last room message that was taken up. It is noted before anything is typed, so one write through an
 * open file must do; `bridge.json` follows. At the next start the larger number holds.
 */
export class Cursor {
  seq: number
  private file: number | undefined
  private nextSave: NodeJS.Timeout | undefined

  constructor(private readonly place: CursorPlace) {
    this.seq = Math.max(place.saved ?? 0, notedIn(place))
  }

  /** False when the number would be forgotten with this process. */
  move(seq: number): boolean {
    this.seq = seq
    this.nextSave ??= setTimeout(() => this.save(), SAVE_AFTER_MS).unref()
    try {
      // Opened anew after a failure. A full disk still takes a number in the place of another.
      this.file ??= openSync(this.place.path, constants.O_RDWR | constants.O_CREAT, 0o600)
      writeSync(this.file, record(this.place.token, seq), 0)
      return true
    } catch {
      this.closeFile()
      return false
    }
  }

  async close(): Promise<void> {
    if (this.nextSave) await this.save()
    this.closeFile()
  }

  private async save(): Promise<void> {
    clearTimeout(this.nextSave)
    this.nextSave = undefined
    // The next number brings another try.
    await this.place.save(this.seq).catch(() => {})
  }

  private closeFile(): void {
    if (this.file !== undefined) closeSync(this.file)
    this.file = undefined
  }
}

/** Each pairing counts anew, so a number that another one left is none of ours. */
function record(token: string, seq: number): string {
  const pairing = createHash('sha256').update(token).digest('hex').slice(0, 16)
  return `${pairing} ${String(seq).padStart(NUMBER_LENGTH)}\n`
}

function notedIn({ path, token }: CursorPlace): number {
  try {
    const noted = readFileSync(path, 'utf8')
    const seq = Number(noted.slice(-NUMBER_LENGTH - 1))
    return noted === record(token, seq) ? seq : 0
  } catch {
    return 0
  }
}
