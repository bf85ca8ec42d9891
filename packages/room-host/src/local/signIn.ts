import { RoomError } from '../RoomError'
import type { Person } from '../signIn'
import { askAsOwner } from './askRoom'
import type { LocalRoom } from './dataFolder'

const SIGN_IN_TIMEOUT_MS = 20_000

type RoomToAsk = Pick<LocalRoom, 'siteUrl' | 'ownerKeyFile'>

/** A session token for that person, good for 30 days. */
export function signInLocally(room: RoomToAsk, person: Person): Promise<string> {
  return askForToken(room, '/local/sign-in', person)
}

/** A command-line sign-in of that person, as `varlo login --key` takes it. It is called after this computer. */
export function commandLineToken(room: RoomToAsk, person: Person & { signInName?: string }): Promise<string> {
  return askForToken(room, '/local/command-line-sign-in', person)
}

async function askForToken(room: RoomToAsk, path: string, body: Person): Promise<string> {
  const question = { timeoutMs: SIGN_IN_TIMEOUT_MS, body }
  const { token, message } = await askAsOwner(room, room.siteUrl + path, question).catch((cause) => {
    throw new RoomError('not_started', "The room on this computer didn't answer: try again.", { cause })
  })
  if (typeof token !== 'string') throw new RoomError('sign_in_refused', String(message))
  return token
}
