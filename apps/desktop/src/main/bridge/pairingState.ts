import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { bridgeHome } from '@varlo/bridge/config/home'
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import type { PairingStatus } from '../../shared/desktopInterface'

const ALREADY_LINKED =
  'This computer is already linked. To replace its pairing, open Settings, Setup, run setup again, and choose Replace pairing.'
const CANT_CHECK =
  "Couldn't check whether this computer is already linked, so it wasn't linked again. Try again from Setup."

/** The bridge replaces its file in one step, so reading needs no lock. */
export function currentPairing(): PairingStatus {
  return readPairing(() => readFileSync(join(bridgeHome(), 'bridge.json'), 'utf8'))
}

export function readPairing(read: () => string): PairingStatus {
  let config: unknown
  try {
    config = JSON.parse(read())
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return { status: 'unpaired' }
    if (error instanceof SyntaxError) return unknown(`bridge.json isn't valid JSON (${error.message})`)
    return unknown(messageOf(error))
  }
  if (typeof config !== 'object' || config === null) return unknown("bridge.json isn't a config")
  if (!isRecord(config) || typeof config.token !== 'string' || config.token === '') return { status: 'unpaired' }
  return { status: 'paired', machineId: typeof config.machineId === 'string' ? config.machineId : null }
}

/** A pairing is replaced only when the person asked for just that. */
export function pairRefusal(current: PairingStatus, replace: boolean): string | undefined {
  if (replace || current.status === 'unpaired') return undefined
  return current.status === 'paired' ? ALREADY_LINKED : CANT_CHECK
}

function unknown(error: string): PairingStatus {
  return { status: 'unknown', error }
}
