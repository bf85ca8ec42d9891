import { readFile } from 'node:fs/promises'
import type { Clock } from '../clock'
import { asFunctionError, type Call, type Identity } from '../functions/call'
import type { Copy } from '../functions/copy'
import { alreadyEnded, type BlobRequest, type Syscalls } from '../functions/globals'
import { FILES_TABLE } from '../store/schema'
import type { Transaction } from '../transaction/transaction'
import { newId } from '../values/ids'
import type { Engine } from './engine'
import { SERVICE_SYSCALLS, type Services, unknownSyscall } from './serviceSyscalls'

const MAX_ACTION_MS = 10 * 60_000

/** Runs actions and HTTP routes beside the engine's loop, which they reach as any client does. */
export class Actions implements Syscalls {
  /** Who called each running action, by its `requestId`. One that isn't among them can do nothing more. */
  readonly callers = new Map<string, Identity>()
  private count = 0

  constructor(
    private readonly engine: Engine,
    private readonly services: Services,
    private readonly clock: Clock,
  ) {}

  /** Answers the result as JSON text, or throws a `FunctionError`. */
  async run(call: Call): Promise<string> {
    const { tableNameOf } = this.engine.store.catalog
    const copy = this.services.functions.forActions(call.name)
    return this.track(copy, call.identity, (requestId) => copy.call('action', call, tableNameOf, requestId))
  }

  /** Nothing when no route matches. */
  route(request: Request, identity: Identity): Promise<Response | undefined> {
    const copy = this.services.functions.forActions()
    return this.track(copy, identity, (requestId) => copy.route(request, requestId))
  }

  now(): number {
    return this.clock.now()
  }

  sync(name: string): never {
    throw unknownSyscall(name)
  }

  async(name: string, json: string): Promise<string> {
    return this.answer(name.replace(/^1\.0\/(actions\/)?/, ''), json).catch(rethrow)
  }

  async blob(name: string, request: BlobRequest): Promise<unknown> {
    if (!this.callers.has(request.requestId)) alreadyEnded()
    return name === 'storage/storeBlob' ? this.store(request) : this.load(request)
  }

  private async track<T>(copy: Copy, identity: Identity, work: (requestId: string) => Promise<T>): Promise<T> {
    const requestId = String(++this.count)
    copy.syscalls = this
    this.callers.set(requestId, identity)
    let timer: NodeJS.Timeout | undefined
    const tooLong = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error('The action timed out after ten minutes.')), MAX_ACTION_MS).unref()
    })
    try {
      return await Promise.race([work(requestId), tooLong]).catch(rethrow)
    } finally {
      clearTimeout(timer)
      this.callers.delete(requestId)
    }
  }

  private async answer(name: string, json: string): Promise<string> {
    const request = JSON.parse(json)
    const identity = this.callers.get(request.requestId) ?? alreadyEnded()
    if (name === 'getUserIdentity') return identity
    const call = { name: request.name, args: request.args, identity, isFromRoom: true }
    if (name === 'query' || name === 'mutation') return this.engine[name](call)
    if (name === 'action') return this.run(call)
    const service = SERVICE_SYSCALLS[name]
    if (!service) throw unknownSyscall(name)
    const work = (transaction: Transaction) =>
      JSON.stringify(service.answer(transaction, this.services, request) ?? null)
    return service.isWrite ? this.engine.write(work) : this.engine.read(work)
  }

  private async store({ blob, options }: BlobRequest): Promise<unknown> {
    if (!(blob instanceof Blob)) throw new Error('`storage.store` takes a Blob.')
    const id = newId(this.engine.store.catalog.table(FILES_TABLE).number)
    await this.services.files.save(id, blob.stream(), async (facts) => {
      if (options?.sha256 && options.sha256 !== facts.sha256) throw new Error("The file's SHA-256 isn't the one given.")
      const row = blob.type ? { ...facts, contentType: blob.type } : facts
      await this.engine.write((transaction) => transaction.insert(FILES_TABLE, row, id))
    })
    return id
  }

  private async load({ storageId = '' }: BlobRequest): Promise<unknown> {
    const { files } = this.services
    const facts = await this.engine.read((transaction) => files.facts(transaction, storageId))
    return facts ? new Blob([await readFile(files.pathOf(storageId))], { type: facts.contentType ?? undefined }) : null
  }
}

function rethrow(error: unknown): never {
  throw asFunctionError(error)
}
