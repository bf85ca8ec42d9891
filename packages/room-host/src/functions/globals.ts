import { format } from 'node:util'
import { instantCrypto } from './instantCrypto'

export type Runtime = 'transaction' | 'action' | 'node'

export type BlobRequest = { requestId: string; blob?: Blob; storageId?: string; options?: { sha256?: string } }

/** Whoever answers for the functions that run in a copy. */
export interface Syscalls {
  now(): number
  sync(name: string, json: string): string
  async(name: string, json: string): Promise<string>
  blob(name: string, request: BlobRequest): Promise<unknown>
}

export interface Surroundings {
  syscalls(): Syscalls
  now(): number
  environment: Record<string, string>
  log(line: string): void
}

/** What the functions see in place of Node's globals. The names are the same for every runtime. */
export function globalsFor(runtime: Runtime, { syscalls, now, environment, log }: Surroundings) {
  const isTransaction = runtime === 'transaction'
  const env = { ...environment }
  const print = (...parts: unknown[]) => log(format(...parts))
  const globals: Record<string, unknown> = {
    Convex: {
      syscall: (name: string, json: string) => syscalls().sync(name, json),
      asyncSyscall: (name: string, json: string) => syscalls().async(name, json),
      jsSyscall: (name: string, request: BlobRequest) => syscalls().blob(name, request),
    },
    Date: dateWith(now),
    console: { ...console, debug: print, log: print, info: print, warn: print, error: print },
    process: runtime === 'node' ? overlay(process, { env }) : { env },
    window: undefined,
    Buffer: runtime === 'node' ? Buffer : undefined,
    crypto: isTransaction ? instantCrypto : crypto,
    fetch: isTransaction ? onlyInActions('fetch') : (...args: Parameters<typeof fetch>) => fetch(...args),
    setTimeout: isTransaction ? onlyInActions('setTimeout') : setTimeout,
    setInterval: isTransaction ? onlyInActions('setInterval') : setInterval,
  }
  return { ...globals, globalThis: overlay(globalThis, globals) }
}

export function alreadyEnded(): never {
  throw new Error('The function has already ended: an `await` is missing.')
}

function dateWith(now: () => number): DateConstructor {
  return new Proxy(Date, {
    construct: (target, args, newTarget) => Reflect.construct(target, args.length > 0 ? args : [now()], newTarget),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  })
}

function overlay<T extends object>(base: T, overrides: object): T {
  return new Proxy(base, {
    get: (target, name) => Reflect.get(Object.hasOwn(overrides, name) ? overrides : target, name),
  })
}

function onlyInActions(name: string) {
  return () => {
    throw new Error(`Queries and mutations can't use ${name}: use an action.`)
  }
}
