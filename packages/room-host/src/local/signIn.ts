import { RoomError } from '../RoomError'
import type { Person } from '../signIn'
import { askRoom } from './askRoom'
import { type LocalRoom, readOwnerKey } from './dataFolder'

const SIGN_IN_TIMEOUT_MS = 20_000

type RoomToAsk = Pick<LocalRoom, 'siteUrl' | 'ownerKeyFile'>

/** A session token for that person, good for 30 days. */
export function signInLocally(room: RoomToAsk, person: Person): Promise<string> {
  return askForToken(room, '/local/sign-in', person)
}

/** A command-line sign-in of that person, as `varlo login --key` takes it. */
export function commandLineToken(room: RoomToAsk, person: Person): Promise<string> {
  return askForToken(room, '/local/command-line-sign-in', person)
}

async function askForToken(room: RoomToAsk, path: string, { name, email }: Person): Promise<string> {
  const authorization = `Bearer ${readOwnerKey(room)}`
  const question = { timeoutMs: SIGN_IN_TIMEOUT_MS, authorization, body: { name, email } }
  const { token, message } = await askRoom(room.siteUrl + path, question).catch((cause) => {
    throw new RoomError('not_started', "The room on this computer didn't answer: try again.", { cause })
  })
  if (typeof token !== 'string') throw new RoomError('sign_in_refused', String(message))
  return token
}
