import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { GenericDataModel, GenericMutationCtx, UserIdentity } from 'convex/server'
import { bundleFunctions } from '../functions/bundle'
import { NOBODY } from '../functions/call'
import { toCallable } from '../functions/copy'
import { type Bundle, Functions } from '../functions/functions'
import { type EnvironmentChanges, Room } from '../room'
import { newKey, newSigningKey } from '../secrets'
import { answerClient } from '../serve/clientRoutes'
import { answerSite } from '../serve/siteRoutes'
import { identityOf, type Person } from '../signIn'
import { IN_MEMORY, Sqlite } from '../store/sqlite'
import { Store } from '../store/store'
import { asClientError, settled, type TestCaller, testCaller } from './testCaller'
import { TestClock } from './testClock'

const BACKEND = join(fileURLToPath(import.meta.url), '../../../../backend/convex')

export interface TestRoomOptions {
  /** The folder of the functions; the backend's own unless given. */
  functions?: string
  env?: EnvironmentChanges
  /** Where the clock starts; the real time unless given. */
  now?: number
}

export interface TestRoom<DataModel extends GenericDataModel = GenericDataModel> {
  url: string
  siteUrl: string
  /** A window session of that person. Further fields, such as `emailVerified`, replace those of the local sign-in. */
  as(person: Person & Partial<UserIdentity>): TestCaller
  anonymous: TestCaller
  /** Calls as the scheduler does: as nobody, and internal functions too. */
  internal: TestCaller<'public' | 'internal'>
  /** Takes a path on the site, or a whole address that the room handed out. */
  fetch(address: string, init?: RequestInit): Promise<Response>
  /** A session token, for a bearer. */
  signIn(person: Person): Promise<string>
  /** Seeds or reads tables in one mutation without limits. Inside, call the room only through `ctx`. */
  run<T>(work: (ctx: GenericMutationCtx<DataModel>) => T | Promise<T>): Promise<T>
  /** The room's clock, which moves only by `advance` and `sleep`. */
  now(): number
  /** Runs the scheduled functions and crons on the way, and waits for them; with 0, for those that are running. */
  advance(ms: number): Promise<void>
  /** The computer sleeps for so long: what was due meanwhile runs late, once it wakes. */
  sleep(ms: number): Promise<void>
  /** What is running comes to nothing, as when the room stops meanwhile. */
  loseActions(): void
  /** What `work` costs the room, with the watches that it wakes, by the names of the functions. */
  usageOf(work: () => Promise<unknown>): Promise<Map<string, Usage>>
  setEnv(changes: EnvironmentChanges): Promise<void>
  close(): Promise<void>
}

interface Usage {
  runs: number
  documentsRead: number
}

const bundles = new Map<string, Promise<Bundle>>()

/** The room's functions on the real engine, in this process, with a database in memory. */
export async function openTestRoom<DataModel extends GenericDataModel = GenericDataModel>(
  options: TestRoomOptions = {},
): Promise<TestRoom<DataModel>> {
  const clock = new TestClock(options.now ?? Date.now())
  const room = await openRoom(options.functions ?? BACKEND, clock)
  const { url, siteUrl, filesFolder } = room.options
  // The backend's functions answer refusals; those of a test's own folder may know nothing of it.
  const takesRefusals = options.functions === undefined
  const whenSettled = <T>(work: Promise<T>) => work.finally(() => settled(room))
  await whenSettled(options.env ? room.changeEnvironment(options.env) : Promise.resolve())
  let closing: Promise<void> | undefined
  return {
    url,
    siteUrl,
    as({ name, email, ...more }) {
      const identity = JSON.stringify({ ...JSON.parse(identityOf({ name, email })), ...more })
      return testCaller(room, { identity, takesRefusals })
    },
    anonymous: testCaller(room, { takesRefusals }),
    internal: testCaller(room, { isFromRoom: true }),
    fetch: (address, init) => whenSettled(answer(room, new Request(new URL(address, siteUrl), init))),
    signIn: (person) => room.signIn.issueToken(person),
    run: (work) => whenSettled(runAsMutation(room, work)),
    now: () => clock.now(),
    advance: (ms) => whenSettled(clock.advance(ms, room.scheduler)),
    sleep: (ms) => whenSettled(clock.jump(ms, room.scheduler)),
    loseActions: () => room.actions.callers.clear(),
    usageOf: (work) => usageOf(room, work),
    setEnv: (changes) => whenSettled(room.changeEnvironment(changes)),
    close() {
      closing ??= room.close().then(() => rm(filesFolder, { recursive: true, force: true }))
      return closing
    },
  }
}

async function openRoom(folder: string, clock: TestClock): Promise<Room> {
  const bundle = bundles.get(folder) ?? bundleFunctions(folder)
  bundles.set(folder, bundle)
  const log = (line: string) => console.error(line)
  const functions = new Functions(await bundle, clock, log)
  return new Room({
    functions,
    store: new Store(new Sqlite(IN_MEMORY), functions.schema()),
    filesFolder: join(tmpdir(), `varlo-test-files-${randomUUID()}`),
    secrets: { ownerKey: newKey(), sealKey: newKey(), signingKey: newSigningKey() },
    url: 'http://room.test:3210',
    siteUrl: 'http://room.test:3211',
    clock,
    log,
  })
}

async function usageOf({ engine: { runner } }: Room, work: () => Promise<unknown>): Promise<Map<string, Usage>> {
  const usage = new Map<string, Usage>()
  runner.onRun = ({ name }, read) => {
    const { runs = 0, documentsRead = 0 } = usage.get(name) ?? {}
    usage.set(name, { runs: runs + 1, documentsRead: documentsRead + read })
  }
  await work().finally(() => {
    runner.onRun = undefined
  })
  return usage
}

async function answer(room: Room, request: Request): Promise<Response> {
  const { origin } = new URL(request.url)
  if (origin === room.options.url) return answerClient(room, request)
  if (origin === room.options.siteUrl) return answerSite(room, request)
  throw new Error(`${origin} is not an address of this room.`)
}

function runAsMutation<DataModel extends GenericDataModel, T>(
  { engine }: Room,
  work: (ctx: GenericMutationCtx<DataModel>) => T | Promise<T>,
): Promise<T> {
  const result = engine.write((transaction) =>
    engine.runner.lend(transaction, NOBODY, ({ exports }) => {
      return new Promise<T>((resolve, reject) => {
        const mutation = exports.mutationGeneric(async (ctx) => resolve(await work(ctx)))
        toCallable(mutation)?.invoke('[{}]').catch(reject)
      })
    }),
  )
  return result.catch((error) => Promise.reject(asClientError(error)))
}
