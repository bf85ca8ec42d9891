import type { Clock } from './clock'
import { Actions } from './engine/actions'
import { Engine } from './engine/engine'
import { type LoopGuard, Runner } from './engine/runner'
import { Scheduler } from './engine/scheduler'
import { Files } from './files'
import { type Call, describeFailure, type FunctionKind } from './functions/call'
import type { Functions } from './functions/functions'
import type { FolderSwap } from './local/folderSwap'
import { type Secrets, seal, unseal } from './secrets'
import { LOCAL_ISSUER, SignIn } from './signIn'
import type { Store } from './store/store'

const ENVIRONMENT_SETTING = 'environment'

export interface RoomOptions {
  functions: Functions
  store: Store
  filesFolder: string
  secrets: Secrets
  url: string
  siteUrl: string
  /** Those of the local call server. They count only while none of them is set. */
  callSettings?: Record<string, string>
  clock: Clock
  log(line: string): void
  guard?: LoopGuard
  /** Ends this room, and opens the one in another folder in its place. */
  swapFolder?(swap: FolderSwap): void
}

/** `null` takes a setting away. */
export type EnvironmentChanges = Record<string, string | null>

/** A room without its ports: the program serves it, and tests call it directly. */
export class Room {
  readonly engine: Engine
  readonly actions: Actions
  readonly scheduler: Scheduler
  readonly files: Files
  readonly signIn: SignIn
  private stillness: Promise<void> | undefined
  /** The settings that the host gives every function. */
  readonly builtInEnvironment: Record<string, string>

  constructor(readonly options: RoomOptions) {
    const { functions, store, secrets, url, siteUrl, clock, log } = options
    this.builtInEnvironment = {
      CONVEX_CLOUD_URL: url,
      CONVEX_SITE_URL: siteUrl,
      ROOM_SEAL_KEY: secrets.sealKey,
      ROOM_AUTH_ISSUER: LOCAL_ISSUER,
      ROOM_IS_LOCAL: '1',
    }
    this.applyEnvironment(this.savedEnvironment())
    this.files = new Files(options.filesFolder, url, secrets.signingKey)
    this.signIn = new SignIn(secrets.signingKey, clock)
    const services = { files: this.files, functions }
    this.engine = new Engine(store, new Runner(services, options.guard), clock)
    this.actions = new Actions(this.engine, services, clock)
    this.scheduler = new Scheduler(this.engine, this.actions, functions, clock, log)
  }

  /** Answers the result as JSON text. */
  call(kind: FunctionKind, call: Call): Promise<string> {
    return kind === 'action' ? this.actions.run(call) : this.engine[kind](call)
  }

  changeEnvironment(changes: EnvironmentChanges): Promise<void> {
    return this.engine.write(({ store, afterCommit }) => {
      const environment = { ...this.savedEnvironment(), ...changes }
      // Among them is the password of a mail server.
      store.saveSetting(ENVIRONMENT_SETTING, seal(this.options.secrets.sealKey, JSON.stringify(environment)))
      afterCommit.push(() => {
        this.applyEnvironment(environment)
        this.engine.liveQueries.invalidateAll()
      })
    })
  }

  logFailure(name: string, error: unknown): void {
    const line = describeFailure(name, error)
    if (line) this.options.log(line)
  }

  /**
   * Resolves when the database and the stored files will stay as they are, until the answered function is called.
   * Whoever wants the same waits until then.
   */
  async holdStill(): Promise<() => void> {
    const before = this.stillness
    let end = () => {}
    this.stillness = new Promise((resolve) => {
      end = resolve
    })
    await before
    try {
      await this.engine.betweenTransactions((sqlite) => sqlite.holdFile())
    } catch (error) {
      end()
      throw error
    }
    const letFilesGo = this.files.holdStill()
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      letFilesGo()
      const letGo = this.engine.betweenTransactions((sqlite) => sqlite.releaseFile())
      // A room that has closed has let go of everything.
      void letGo.catch(() => {}).finally(end)
    }
  }

  async close(): Promise<void> {
    await this.scheduler.close()
    await this.engine.close()
    this.options.store.sqlite.close()
  }

  private savedEnvironment(): EnvironmentChanges {
    const { store, secrets, log } = this.options
    const sealed = store.setting(ENVIRONMENT_SETTING)
    const saved = sealed === undefined ? '{}' : unseal(secrets.sealKey, sealed)
    if (saved === undefined)
      log("The saved settings don't open with this seal.key: put its backup back, or set them again.")
    return JSON.parse(saved ?? '{}')
  }

  private applyEnvironment(saved: EnvironmentChanges): void {
    const { functions, callSettings = {} } = this.options
    const settings = Object.entries({ ...this.builtInEnvironment, ...saved })
    const present = settings.flatMap(([name, value]) => (value === null ? [] : [[name, value] as const]))
    const hasOwnCalls = present.some(([name]) => name in callSettings)
    functions.setEnvironment({ ...(hasOwnCalls ? {} : callSettings), ...Object.fromEntries(present) })
  }
}
