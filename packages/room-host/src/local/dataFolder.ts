import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { damagedRoom } from '../RoomError'
import { isKey } from '../secrets'

export const ROOM_FILE = 'room.json'
export const DATABASE_FILE = 'room.sqlite'
/** The bytes of stored files. */
export const FILES_FOLDER = 'files'
export const OWNER_KEY_FILE = 'owner.key'
export const SEAL_KEY_FILE = 'seal.key'
export const SIGNING_KEY_FILE = 'signing.key'
export const KEY_FILES = [OWNER_KEY_FILE, SEAL_KEY_FILE, SIGNING_KEY_FILE]
export const LOG_FILE = 'room.log'

export interface LocalRoom {
  url: string
  siteUrl: string
  /** The process to signal in order to stop the room. */
  pid: number
  ownerKeyFile: string
  /** Where its own call server listens. */
  callPort?: number
  /** Where it ran before it was moved. Only earlier builds keep them here. */
  leftPorts?: number[]
}

export type OwnedRoom = Pick<LocalRoom, 'ownerKeyFile'>

export function roomDataFolder(): string {
  return resolve(process.env.VARLO_ROOM_DATA || usualDataFolder())
}

/** Beside the app's data folder, not in it: a second person on this computer has another of those. */
export function usualDataFolder(): string {
  const { LOCALAPPDATA, XDG_DATA_HOME } = process.env
  if (process.platform === 'win32') return join(LOCALAPPDATA || join(homedir(), 'AppData', 'Local'), 'varlo-room')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'varlo-room')
  return join(XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'varlo-room')
}

/** Where the room ran last, and will again. It may not be running now. */
export function readLocalRoom(dataFolder = roomDataFolder()): LocalRoom | undefined {
  try {
    const saved: unknown = JSON.parse(readFileSync(join(dataFolder, ROOM_FILE), 'utf8'))
    const { url, siteUrl, pid, callPort, leftPorts } = isRecord(saved) ? saved : {}
    if (!isAddress(url) || !isAddress(siteUrl) || typeof pid !== 'number') return undefined
    return {
      url,
      siteUrl,
      pid,
      ownerKeyFile: join(dataFolder, OWNER_KEY_FILE),
      ...(typeof callPort === 'number' && { callPort }),
      ...(Array.isArray(leftPorts) && { leftPorts: leftPorts.map(Number) }),
    }
  } catch {
    return undefined
  }
}

export function portsOf({ url, siteUrl, callPort }: Pick<LocalRoom, 'url' | 'siteUrl' | 'callPort'>): number[] {
  return [...[url, siteUrl].map((address) => Number(new URL(address).port)), ...(callPort ? [callPort] : [])]
}

export function readOwnerKey({ ownerKeyFile }: OwnedRoom): string {
  const key = readFileSync(ownerKeyFile, 'utf8').trim()
  if (isKey(key)) return key
  throw damagedRoom(dirname(ownerKeyFile), `${OWNER_KEY_FILE} holds no key`)
}

function isAddress(value: unknown): value is string {
  return typeof value === 'string' && URL.canParse(value)
}
