import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { ConvexHttpClient } from 'convex/browser'
import { bundleFunctions } from '../functions/bundle'
import { askAsOwner } from '../local/askRoom'
import { launchRoom } from '../local/launch'
import { commandLineToken, type LocalRoom, readLocalRoom, signInLocally, stopLocalRoom } from '../localRoom'
import { RoomError } from '../RoomError'
import type { EnvironmentChanges } from '../room'
import type { Person } from '../signIn'
import type { TestCaller } from './testCaller'

export interface TestHostOptions {
  /** The folder of the functions; the built backend unless given. */
  functions?: string
  /** Settings that the functions see. */
  env?: EnvironmentChanges
  /** Added to the environment of the room's processes. */
  processEnv?: NodeJS.ProcessEnv
}

export type HostCaller = Omit<TestCaller, 'watch'>

export interface TestHost {
  url: string
  siteUrl: string
  /** Give it to programs as `VARLO_ROOM_DATA`. */
  dataFolder: string
  ownerKeyFile: string
  /** A session token. */
  signIn(name: string, email: string): Promise<string>
  /** A `vrs_` sign-in. */
  commandLineToken(name: string, email: string): Promise<string>
  /** Calls over HTTP, as a window session of that person. */
  as(person: Person): HostCaller
  anonymous: HostCaller
  /** Takes a path on the site, or a whole address. */
  fetch(address: string, init?: RequestInit): Promise<Response>
  setEnv(changes: EnvironmentChanges): Promise<void>
  /** Ends the room's processes with signal 9. */
  kill(): Promise<void>
  /** Starts the room again on the same data and ports, after killing it if it still runs. */
  restart(options?: Pick<TestHostOptions, 'functions' | 'processEnv'>): Promise<void>
  /** Ends the room, also one that a program has started since, and deletes its data. */
  stop(): Promise<void>
}

/** A real `varlo-room`, on free ports, with a temporary data folder. */
export async function startTestHost(options: TestHostOptions = {}): Promise<TestHost> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'varlo-room-'))
  let child = await launch(dataFolder, options)
  const room = readLocalRoom(dataFolder)
  if (!room) throw new Error('The room wrote no room.json.')
  const kill = () => killRoom(child, room)
  const setEnv = (changes: EnvironmentChanges) => changeEnvironment(room, changes)
  if (options.env) await setEnv(options.env)
  return {
    url: room.url,
    siteUrl: room.siteUrl,
    dataFolder,
    ownerKeyFile: room.ownerKeyFile,
    signIn: (name, email) => signInLocally(room, { name, email }),
    commandLineToken: (name, email) => commandLineToken(room, { name, email }),
    as: (person) => hostCaller(room, person),
    anonymous: hostCaller(room),
    fetch: (address, init) => fetch(new URL(address, room.siteUrl), init),
    setEnv,
    kill,
    async restart(changed) {
      await kill()
      child = await launchInstead(dataFolder, { ...options, ...changed })
    },
    async stop() {
      await kill()
      await stopLocalRoom(dataFolder)
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 3 })
    },
  }
}

/** In place of one that a program under test may have started since, or starts at this very moment. */
async function launchInstead(dataFolder: string, options: TestHostOptions): Promise<ChildProcess> {
  for (let tries = 1; ; tries++) {
    await stopLocalRoom(dataFolder)
    try {
      return await launch(dataFolder, options)
    } catch (error) {
      if (tries === 5 || !(error instanceof RoomError && error.code === 'already_running')) throw error
    }
  }
}

async function launch(dataFolder: string, { functions, processEnv }: TestHostOptions): Promise<ChildProcess> {
  const bundleFile = join(dataFolder, 'test-functions.json')
  if (functions) await writeFile(bundleFile, JSON.stringify(await bundleFunctions(functions)))
  return launchRoom(dataFolder, { args: functions ? ['--functions', bundleFile] : [], env: processEnv, isTied: true })
}

async function killRoom(child: ChildProcess, room: LocalRoom): Promise<void> {
  const { pid, exitCode, signalCode } = child
  if (pid === undefined || exitCode !== null || signalCode !== null) return
  const exited = once(child, 'exit')
  // The whole group: supervisor and host. Where there are no groups, the host ends when it finds itself alone.
  process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL')
  await exited
  // The host is no child of this process, so only its port tells that it has gone. A program under test may bring
  // the room back at once, hence the bound.
  for (let tries = 0; tries < 200 && (await isListening(room.url)); tries++) await sleep(10)
}

async function isListening(url: string): Promise<boolean> {
  const { hostname, port } = new URL(url)
  const socket = connect(Number(port), hostname)
  const connected = once(socket, 'connect').finally(() => socket.destroy())
  return connected.then(
    () => true,
    () => false,
  )
}

async function changeEnvironment(room: LocalRoom, settings: EnvironmentChanges): Promise<void> {
  const changes = Object.entries(settings).map(([name, value]) => ({ name, value }))
  const question = { timeoutMs: 20_000, scheme: 'Convex', body: { changes } } as const
  const { message } = await askAsOwner(room, `${room.url}/api/update_environment_variables`, question)
  if (message) throw new Error(String(message))
}

function hostCaller(room: LocalRoom, person?: Person): HostCaller {
  let token: string | undefined
  async function client(): Promise<ConvexHttpClient> {
    token ??= person && (await signInLocally(room, person))
    return new ConvexHttpClient(room.url, { auth: token, logger: false })
  }
  return {
    query: async (ref, ...args) => (await client()).query(ref, ...args),
    mutation: async (ref, ...[args]) => (await client()).mutation(ref, args ?? {}),
    action: async (ref, ...args) => (await client()).action(ref, ...args),
  }
}
