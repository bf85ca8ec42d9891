import type { Duplex } from 'node:stream'

/** Carries all that either end sends to the other, until one of them ends. */
export function joinSockets(one: Duplex, other: Duplex): void {
  carry(one, other)
  carry(other, one)
}

function carry(from: Duplex, to: Duplex): void {
  from.on('error', () => to.destroy())
  // Not at once: the end of an answer may still be on its way out.
  from.on('close', () => to.end(() => to.destroy()))
  from.pipe(to)
}
