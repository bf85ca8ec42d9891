import type { Board } from '../sides/board'
import type { Room } from '../sides/room'
import { formatByteLimit, type SkippedAttachment } from './attachmentRules'

const MAX_FILES = 10

export interface Transfer {
  board: Board
  room: Room
  /** For each file. With 0, files stay behind without a word. */
  maxAttachmentBytes: number
}

export interface Carried<T> {
  carried: T[]
  skipped: SkippedAttachment[]
}

/** This file will never get across. Its message goes on without it; any other error holds the whole message back. */
export class Skip extends Error {}

export function tooLarge(maxBytes: number): Skip {
  return new Skip(`exceeds max attachment size (${formatByteLimit(maxBytes)})`)
}

export async function carryEach<File extends { name: string }, T>(
  { maxAttachmentBytes }: Transfer,
  files: File[],
  carry: (file: File) => Promise<T>,
): Promise<Carried<T>> {
  const result: Carried<T> = { carried: [], skipped: [] }
  if (maxAttachmentBytes === 0) return result
  for (const file of files) {
    try {
      if (result.carried.length >= MAX_FILES) throw new Skip('exceeds max 10 attachments per message')
      result.carried.push(await carry(file))
    } catch (error) {
      if (!(error instanceof Skip)) throw error
      result.skipped.push({ name: file.name, reason: error.message })
    }
  }
  return result
}
