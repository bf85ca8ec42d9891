import type { Table } from '../store/catalog'
import type { Rankings } from '../store/search'
import { parseDocument, type Store, type Stored, type WrittenKey } from '../store/store'
import { newId } from '../values/ids'
import { type Document, isObject, type Json, type JsonObject, kindOf } from '../values/json'
import { keyOf } from '../values/keys'
import { describeMismatch } from '../values/validators'
import { Budget, bytesOfStored, checkDocument } from './limits'
import { type IndexRange, wholeRange } from './ranges'

/** One run's view of the database: it records what the run read and wrote, and keeps it within the limits. */
export class Transaction {
  readonly reads: IndexRange[] = []
  readonly written: WrittenKey[] = []
  readonly afterCommit: (() => void)[] = []
  readonly rankings: Rankings = new Map()
  /** The host's own work has no limits; a function's run sets them. */
  budget = new Budget(false)
  writeCount = 0
  hasReadIdentity = false
  /** Where the run's page ends. */
  journal: string | null = null

  constructor(
    readonly store: Store,
    readonly now: number,
  ) {}

  /** The document as JSON text. */
  get(id: string): string | undefined {
    const table = this.noteRead(id)
    this.budget.spend('index ranges read')
    const json = this.store.find(table, id)?.json
    if (json) this.countRead(json)
    return json
  }

  noteRead(id: string): Table {
    const table = this.tableOf(id)
    this.reads.push(wholeRange(table.byId.number, keyOf(id)))
    return table
  }

  countRead(json: string): void {
    this.budget.spend('documents read')
    this.budget.spend('bytes read', bytesOfStored(json))
  }

  insert(tableName: string, fields: Json, id?: string): string {
    const table = this.store.catalog.table(tableName)
    const system = { _id: id ?? newId(table.number), _creationTime: this.store.nextCreationTime(this.now) }
    this.write(table, undefined, this.checked(table, fields, system))
    return system._id
  }

  patch(id: string, changes: JsonObject): void {
    this.change(id, (document) => {
      const merged = Object.entries({ ...document, ...changes })
      return Object.fromEntries(merged.filter(([, value]) => kindOf(value) !== 'undefined'))
    })
  }

  replace(id: string, fields: Json): void {
    this.change(id, () => fields)
  }

  delete(id: string): void {
    const table = this.tableOf(id)
    this.write(table, this.existing(table, id), undefined)
  }

  tableOf(id: string): Table {
    const table = this.store.catalog.tableOf(id)
    if (!table) throw new Error('Invalid argument `id`: this is not the id of a document.')
    return table
  }

  /** Keeps what `work` wrote, or none of it if it throws. */
  async atomically<T>(work: () => T | Promise<T>): Promise<T> {
    const { sqlite } = this.store
    const afterCommitCount = this.afterCommit.length
    sqlite.exec('SAVEPOINT work')
    try {
      const result = await work()
      sqlite.exec('RELEASE work')
      return result
    } catch (error) {
      sqlite.undoSavepoint('work')
      this.afterCommit.length = afterCommitCount
      this.noteChange()
      throw error
    }
  }

  private change(id: string, fieldsFrom: (document: Document) => Json): void {
    const table = this.tableOf(id)
    const before = this.existing(table, id)
    const { _id, _creationTime } = before.document
    this.write(table, before, this.checked(table, fieldsFrom(before.document), { _id, _creationTime }))
  }

  private existing(table: Table, id: string): Stored {
    const found = this.store.find(table, id)
    if (!found) throw new Error(`The document ${id} of ${table.name} doesn't exist.`)
    return { row: found.row, document: parseDocument(found.json) }
  }

  private checked(table: Table, value: Json, system: { _id: string; _creationTime: number }): Document {
    if (!isObject(value)) throw new Error('A document must be an object.')
    const { _id = system._id, _creationTime = system._creationTime, ...fields } = value
    const isSystemFieldSet = Object.keys(fields).some((name) => name.startsWith('_'))
    if (isSystemFieldSet || _id !== system._id || _creationTime !== system._creationTime) {
      throw new Error("Fields that begin with an underscore can't be set.")
    }
    const mismatch = describeMismatch(table.validator, fields, this.store.catalog.tableNameOf)
    if (mismatch) throw new Error(`The document doesn't match the schema of ${table.name}: ${mismatch}`)
    return { ...fields, ...system }
  }

  private write(table: Table, before: Stored | undefined, document: Document | undefined): void {
    this.budget.spend('documents written')
    if (document) this.budget.spend('bytes written', checkDocument(document))
    this.noteChange()
    this.written.push(...this.store.write(table, before, document && { document, json: JSON.stringify(document) }))
  }

  private noteChange(): void {
    this.writeCount++
    this.rankings.clear()
  }
}
