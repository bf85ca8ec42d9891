import { readFile } from 'node:fs/promises'
import type { Clock } from '../clock'
import { asFunctionError, type Call, type Identity } from '../functions/call'
import type { Copy } from '../functions/copy'
import type { BlobRequest, Syscalls } from '../functions/globals'
import { FILES_TABLE } from '../store/schema'
import type { Transaction } from '../transaction/transaction'
import { newId } from '../values/ids'
import type { Engine } from './engine'
import { SERVICE_SYSCALLS, type Services, unknownSyscall } from './serviceSyscalls'

const MAX_ACTION_MS = 10 * 60_000

/** Runs actions and HTTP routes beside the engine's loop, which they reach as any client does. */
export class Actions {
  constructor(
    private readonly engine: Engine,
    private readonly services: Services,
    private readonly clock: Clock,
  ) {}

  /** Answers the result as JSON text, or throws a `FunctionError`. */
  run(call: Call): Promise<string> {
    const { tableNameOf } = this.engine.store.catalog
    const runtime = this.services.functions.runtimeOf(call.name)
    return this.inOwnCopy(runtime, call.identity, (copy) => copy.call('action', call, tableNameOf))
  }

  /** Nothing when no route matches. */
  route(request: Request, identity: Identity): Promise<Response | undefined> {
    return this.inOwnCopy('action', identity, async (copy) => {
      const answer = copy.route(request.method, new URL(request.url).pathname)
      if (!answer) return undefined
      const response = await answer(request)
      if (response instanceof Response) return response
      throw new Error('An HTTP action must answer a Response.')
    })
  }

  private async inOwnCopy<T>(runtime: 'action' | 'node', identity: Identity, work: (copy: Copy) => Promise<T>) {
    const { copy, giveBack } = this.services.functions.borrow(runtime)
    let unanswered = 0
    const counted = <Answer>(answer: Promise<Answer>) => {
      unanswered++
      return answer.catch((error) => Promise.reject(asFunctionError(error))).finally(() => unanswered--)
    }
    const syscalls: Syscalls = {
      now: () => this.clock.now(),
      sync: (name) => {
        throw unknownSyscall(name)
      },
      async: (name, json) => counted(this.answer(name.replace(/^1\.0\/(actions\/)?/, ''), json, identity)),
      blob: (name, request) => counted(name === 'storage/storeBlob' ? this.store(request) : this.load(request)),
    }
    copy.syscalls = syscalls
    let timer: NodeJS.Timeout | undefined
    const tooLong = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error('The action timed out after ten minutes.')), MAX_ACTION_MS).unref()
    })
    try {
      const result = await Promise.race([work(copy), tooLong])
      // What an action leaves running must not go on as the next caller, so then its copy isn't used again.
      if (unanswered === 0) giveBack()
      return result
    } catch (error) {
      throw asFunctionError(error)
    } finally {
      clearTimeout(timer)
      copy.syscalls = undefined
    }
  }

  private async answer(name: string, json: string, identity: Identity): Promise<string> {
    if (name === 'getUserIdentity') return identity
    const request = JSON.parse(json)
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
    return facts ? new Blob([await readFile(files.pathOf(storageId))], { type: facts.contentType }) : null
  }
}
