export const REPLAY_BYTES = 256 * 1024

/** A tab's latest output, so that a share which begins later shows its present screen. */
export class Replay {
  private text = ''
  private bytes = 0

  add(data: string): void {
    this.text += data
    this.bytes += Buffer.byteLength(data)
    if (this.bytes <= 2 * REPLAY_BYTES) return
    // One character more than is ever sent, by which `recent` still sees that its first line is cut.
    this.text = tailBytes(this.text, REPLAY_BYTES + 4)
    this.bytes = Buffer.byteLength(this.text)
  }

  /** When not all of it fits, it begins with a whole line. */
  recent(): string {
    const tail = tailBytes(this.text, REPLAY_BYTES)
    return tail === this.text ? tail : tail.slice(tail.indexOf('\n') + 1)
  }
}

/** The end of a text that fits into so many bytes of UTF-8. It begins with a whole character. */
export function tailBytes(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return text
  let start = bytes.length - maxBytes
  while (((bytes[start] ?? 0) & 0xc0) === 0x80) start++
  return bytes.toString('utf8', start)
}
