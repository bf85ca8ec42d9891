/**
 * Signing in to the room on this computer, in the app and in a browser alike. The room's owner key stays in the
 * main process; the page gets session tokens only. A failure's message is the sentence to show.
 */
export interface LocalSignIn {
  /** Where the room is. It is started when it isn't running, so ask again after losing the connection. */
  room(): Promise<RoomAddresses>
  /** By this computer's clock, from which a browser's may differ. */
  now(): Promise<number>
  /** Whether that answers the challenge as only this room can. Ask before sending anything to its port. */
  isOurRoom(challenge: string, proof: string): Promise<boolean>
  /** While `room` brings a large room's data up to date: how far that is, from 0 to 1. */
  updateProgress(): Promise<number | null>
  /** Who is signed in. It survives a restart. */
  session(): Promise<LocalSession | null>
  signIn(person: Person): Promise<LocalSession>
  /** A fresh session token; null while nobody is signed in. */
  token(): Promise<string | null>
  signOut(): Promise<void>
}

export interface RoomAddresses {
  url: string
  siteUrl: string
}

export interface Person {
  name: string
  email: string
}

export interface LocalSession extends Person {
  /** New at every sign-in. */
  sessionId: string
}

/** Where a hosted sign-in keeps its tokens: on disk only under the system's keyring, else until the app quits. */
export interface TokenStore {
  getItem(key: string): Promise<string | null>
  setItem(key: string, value: string): Promise<void>
  removeItem(key: string): Promise<void>
}

/** What the sign-in service's widgets need of the app. */
export interface HostedSignInHelp extends TokenStore {
  /** Where a provider is to send the person back to. Each call begins a new attempt. */
  returnAddress(): Promise<string>
  /** Opens the provider's page in the person's browser, and resolves to the address by which they came back. */
  openProvider(address: string): Promise<string>
}

declare global {
  /** Present in builds that name no hosted room. */
  var varloSignIn: LocalSignIn | undefined
  /** Present in the app's window in builds that name a hosted room. */
  var varloHostedSignIn: HostedSignInHelp | undefined
}
