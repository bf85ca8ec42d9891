import { asFunctionError, type Call, type Identity } from '../functions/call'
import type { Copy } from '../functions/copy'
import type { Syscalls } from '../functions/globals'
import { DatabaseSyscalls } from '../transaction/databaseSyscalls'
import { Budget, MAX_OWN_CODE_MS } from '../transaction/limits'
import type { Transaction } from '../transaction/transaction'
import { SERVICE_SYSCALLS, type Services, unknownSyscall } from './serviceSyscalls'

const MAX_DEPTH = 8

type Kind = 'query' | 'mutation'

/** Told of each run, so that an endless one can be named from outside. `begin` throws to refuse a call. */
export interface LoopGuard {
  begin(call: Call): void
  end(): void
}

/** Runs queries and mutations. Only the engine's loop may call it: one at a time. */
export class Runner {
  /** For measuring: told of each run that has ended. */
  onRun: ((call: Call, documentsRead: number) => void) | undefined

  constructor(
    private readonly services: Services,
    private readonly guard?: LoopGuard,
  ) {}

  /** Answers the result as JSON text, or throws a `FunctionError`. */
  async run(transaction: Transaction, kind: Kind, call: Call): Promise<string> {
    const hostBudget = transaction.budget
    try {
      this.guard?.begin(call)
      transaction.budget = new Budget(true)
      const run = new Run(this.services, transaction, kind, call.identity)
      const timer = startTimer()
      const result = await atOnce(() => run.call(call)).finally(() => run.end())
      if (timer.exceeds(MAX_OWN_CODE_MS + run.syscallMs)) {
        throw new Error(`Function execution timed out (maximum duration: ${MAX_OWN_CODE_MS / 1000}s).`)
      }
      return result
    } catch (error) {
      throw asFunctionError(error)
    } finally {
      this.onRun?.(call, transaction.budget.spent('documents read'))
      transaction.budget = hostBudget
      this.guard?.end()
    }
  }

  /** Lends a mutation's view of the room to code that is none of its functions. */
  async lend<T>(transaction: Transaction, identity: Identity, work: (copy: Copy) => Promise<T>): Promise<T> {
    const run = new Run(this.services, transaction, 'mutation', identity)
    return work(run.copy).finally(() => run.end())
  }
}

/** Answers the syscalls of one query or mutation. */
class Run implements Syscalls {
  readonly copy: Copy
  syscallMs = 0
  private readonly database: DatabaseSyscalls
  private nested: Promise<unknown> | undefined

  constructor(
    private readonly services: Services,
    private readonly transaction: Transaction,
    private readonly kind: Kind,
    private readonly identity: Identity,
    private readonly depth = 0,
  ) {
    if (depth > MAX_DEPTH) throw new Error(`Functions may call each other at most ${MAX_DEPTH} deep.`)
    this.database = new DatabaseSyscalls(transaction)
    this.copy = services.functions.forTransactions(depth)
    this.copy.syscalls = this
  }

  call(call: Call): Promise<string> {
    return this.copy.call(this.kind, call, this.transaction.store.catalog.tableNameOf)
  }

  end(): void {
    this.copy.syscalls = undefined
  }

  now(): number {
    return this.transaction.now
  }

  sync(versionedName: string, json: string): string {
    const start = performance.now()
    const answer = this.answer(versionedName.slice('1.0/'.length), json)
    this.syscallMs += performance.now() - start
    return answer
  }

  async async(name: string, json: string): Promise<string> {
    // A nested mutation may be rolled back, and nothing else may be caught up in that.
    while (this.nested) await this.nested
    if (name !== '1.0/runUdf') return this.sync(name, json)
    const result = this.runNested(JSON.parse(json))
    const clear = () => {
      this.nested = undefined
    }
    this.nested = result.then(clear, clear)
    return result
  }

  async blob(name: string): Promise<never> {
    throw unknownSyscall(name)
  }

  private answer(name: string, json: string): string {
    const { transaction } = this
    if (name === 'getUserIdentity') {
      transaction.hasReadIdentity = true
      return this.identity
    }
    const request = JSON.parse(json)
    const mayWrite = this.kind === 'mutation'
    const answer = this.database.read(name, request) ?? (mayWrite ? this.database.write(name, request) : undefined)
    if (answer !== undefined) return answer
    const service = SERVICE_SYSCALLS[name]
    if (!service || (service.isWrite && !mayWrite)) throw unknownSyscall(name)
    return JSON.stringify(service.answer(transaction, this.services, request) ?? null)
  }

  private async runNested({ udfType, name, args }: Pick<Call, 'name' | 'args'> & { udfType: string }): Promise<string> {
    const kind = udfType === 'mutation' ? this.kind : 'query'
    const run = new Run(this.services, this.transaction, kind, this.identity, this.depth + 1)
    const call = () => run.call({ name, args, identity: this.identity, isFromRoom: true })
    try {
      return await (kind === 'mutation' ? this.transaction.atomically(call) : call())
    } catch (error) {
      throw asFunctionError(error)
    } finally {
      run.end()
      this.syscallMs += run.syscallMs
    }
  }
}

/** Resolves once every promise that can go on without the event loop has done so. */
export function promisesAtRest(): Promise<void> {
  return new Promise((resolve) => queueMicrotask(() => process.nextTick(resolve)))
}

/**
 * Every syscall answers at once, so a function that hasn't ended when all promises are at rest never will. Waiting
 * for that also keeps the stragglers of a failed `Promise.all` out of the next function's transaction.
 */
async function atOnce(work: () => Promise<string>): Promise<string> {
  let hasEnded = false
  const result = work()
  const markEnded = () => {
    hasEnded = true
  }
  result.then(markEnded, markEnded)
  await promisesAtRest()
  if (!hasEnded) throw new Error('The function waits for something that a query or mutation can never get.')
  return result
}

// On a busy computer the clock alone would blame a function for time in which it didn't run. Asking for the processor's
// time takes as long as a small function, so a reading serves for several: what passed since can only be in their favour.
const READING_MS = 100
let reading = { at: Number.NEGATIVE_INFINITY, user: 0 }

function startTimer() {
  const start = performance.now()
  if (start > reading.at + READING_MS) reading = { at: start, user: process.cpuUsage().user }
  const { at, user } = reading
  return {
    exceeds: (ms: number) =>
      performance.now() - start > ms && process.cpuUsage().user - user > (ms + start - at) * 1000,
  }
}
