/*
 * Carries out the database requests of one running function on its transaction and answers them as
 * JSON text. Reads and writes are separate entry points, and both give undefined for a name that
 * they don't know, so a missing document has to be answered as the text `null`. Open query streams
 * are kept here between requests, so a query id means something only to the instance that gave it
 * out.
 */
import type { JsonObject } from '../values/json'
import { type PageRequest, readPage } from './pages'
import { type Row, scan } from './scan'
import type { Transaction } from './transaction'

/** Every field that one of these syscalls takes. */
export interface DatabaseRequest extends PageRequest {
  id: string
  idString: string
  table: string
  isSystem?: boolean
  value: JsonObject
  queryId: number
}

/** Answers what `ctx.db` asks in one function. */
export class DatabaseSyscalls {
  /**
   * The position is the query id.
   */
  private readonly streams: (Generator<Row, undefined> | undefined)[] = []

  constructor(private readonly transaction: Transaction) {}

  /** JSON text, or nothing when the name is none of the database's reads. */
  read(name: string, request: DatabaseRequest): string | undefined {
    const { transaction, streams } = this
    switch (name) {
      case 'queryStreamNext': {
        // A stream that was cleaned up, or an id that was never given out, answers like one that
        // has run out.
        const row = streams[request.queryId]?.next().value
        // The row's second element is JSON text already, so it is pasted in without parsing.
        return row ? `{"value":${row[1]},"done":false}` : '{"value":null,"done":true}'
      }
      case 'get':
        return transaction.get(this.checkedId(request)) ?? 'null'
      case 'queryStream':
        // `push` gives the new length, so the first stream gets id 0.
        return `{"queryId":${streams.push(scan(transaction, request.query)) - 1}}`
      case 'queryCleanup':
        // The slot is emptied, not removed, or the ids of later streams would shift.
        streams[request.queryId] = undefined
        return 'null'
      case 'queryPage':
        return readPage(transaction, request)
      case 'db/normalizeId': {
        // An id of another table gives null here, where `checkedId` would throw.
        const isOfTable = transaction.store.catalog.tableNameOf(request.idString) === request.table
        return JSON.stringify({ id: isOfTable ? request.idString : null })
      }
      default:
        return undefined
    }
  }

  write(name: string, request: DatabaseRequest): string | undefined {
    const { transaction } = this
    if (name === 'insert') return JSON.stringify({ _id: transaction.insert(request.table, request.value) })
    if (name === 'shallowMerge') transaction.patch(this.checkedId(request), request.value)
    else if (name === 'replace') transaction.replace(this.checkedId(request), request.value)
    else if (name === 'remove') transaction.delete(this.checkedId(request))
    else return undefined
    return 'null'
  }

  private checkedId({ id, table, isSystem = false }: DatabaseRequest): string {
    const { name } = this.transaction.tableOf(id)
    if (table !== undefined && table !== name) throw new Error(`Expected an id of ${table}, but got one of ${name}.`)
    // Both directions fail: a table with a leading underscore without `isSystem`, and an ordinary
    // table with it.
    if (name.startsWith('_') !== isSystem)
      throw new Error('System tables, and only they, are read through `db.system`.')
    return id
  }
}
