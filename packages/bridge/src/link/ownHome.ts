import { createHash } from 'node:crypto'
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { hostname } from 'node:os'

const COMPUTER_IDS = ['/etc/machine-id', '/var/lib/dbus/machine-id']

/** Where a bridge runs, for the room to tell it from a copy. `takenAt` is set while it is at work. */
export interface OwnHome {
  home: string
  hostname: string
  takenAt?: number
}

/**
 * A copied home carries nothing of this: it has another path, or its folder another number in the file system. Names and
 * addresses that a computer may change play no part.
 */
export function ownHome(folder: string): OwnHome {
  const facts = [computerId(), realpathSync(folder), statSync(folder, { bigint: true }).ino]
  return { home: createHash('sha256').update(facts.join('\n')).digest('hex').slice(0, 32), hostname: hostname() }
}

/** Only Linux has one that is read without asking another program. */
function computerId(): string | undefined {
  for (const file of COMPUTER_IDS) {
    try {
      return readFileSync(file, 'utf8')
    } catch {
      // The next one may be there.
    }
  }
}
