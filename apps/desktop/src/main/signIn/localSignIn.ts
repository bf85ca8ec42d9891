import { randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import {
  ensureLocalRoom,
  type LocalRoom,
  provesRoom,
  readLocalRoom,
  signInLocally,
  updateProgress,
} from '@varlo/room-host/localRoom'
import type { LocalSession, LocalSignIn, Person, RoomAddresses } from '../../shared/signIn'

/** The data folder remembers who is signed in, never a token: each is fetched anew with the room's owner key. */
export class RoomSignIn implements LocalSignIn {
  private readonly sessionFile: string
  private starting: Promise<LocalRoom> | undefined
  private lastAddresses: RoomAddresses | undefined

  constructor(dataFolder: string) {
    this.sessionFile = join(dataFolder, 'sign-in.json')
  }

  /** As the app starts, and only then, a room is made where there is none. */
  async start(): Promise<void> {
    this.starting = ensureLocalRoom(undefined, { mayMake: true })
    await this.starting.finally(() => {
      this.starting = undefined
    })
  }

  async room(): Promise<RoomAddresses> {
    const { url, siteUrl } = await this.runningRoom()
    return { url, siteUrl }
  }

  /** Also before the room runs, and while its folder is away: only a backup from elsewhere brings other ones. */
  async addresses(): Promise<RoomAddresses> {
    this.lastAddresses = readLocalRoom() ?? this.lastAddresses ?? (await this.room())
    return this.lastAddresses
  }

  async now(): Promise<number> {
    return Date.now()
  }

  async isOurRoom(challenge: string, proof: string): Promise<boolean> {
    return provesRoom(challenge, proof)
  }

  async updateProgress(): Promise<number | null> {
    return updateProgress() ?? null
  }

  async session(): Promise<LocalSession | null> {
    const saved: unknown = await readFile(this.sessionFile, 'utf8')
      .then(JSON.parse)
      .catch(() => null)
    const person = readPerson(saved)
    return person && isRecord(saved) && typeof saved.sessionId === 'string'
      ? { ...person, sessionId: saved.sessionId }
      : null
  }

  async signIn(given: unknown): Promise<LocalSession> {
    const person = readPerson(given)
    if (!person) throw new Error('Type your name and your e-mail address.')
    await this.tokenOf(person)
    const session = { ...person, sessionId: randomUUID() }
    await replacePrivateJson(this.sessionFile, session).catch((cause) => {
      throw new Error("Your sign-in couldn't be saved: free some disk space, then try again.", { cause })
    })
    return session
  }

  async token(): Promise<string | null> {
    const session = await this.session()
    return session && this.tokenOf(session)
  }

  async signOut(): Promise<void> {
    await rm(this.sessionFile, { force: true })
  }

  private async tokenOf(person: Person): Promise<string> {
    return signInLocally(await this.runningRoom(), person)
  }

  private runningRoom() {
    return this.starting ?? ensureLocalRoom()
  }
}

function readPerson(value: unknown): Person | undefined {
  if (!isRecord(value) || typeof value.name !== 'string' || typeof value.email !== 'string') return undefined
  const person = { name: value.name.trim(), email: value.email.trim() }
  return person.name && person.email ? person : undefined
}
