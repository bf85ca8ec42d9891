/*
 * Gives the schema's tables and indexes lasting numbers in the database, and finds them again by
 * name or by document id. The constructor does the writing: `register` checks the limits, then
 * looks up or inserts a row for the table and for each of its indexes; afterwards the lookups work
 * in memory. Index numbers inserted on the way gather in `newIndexes`, from which
 * `applySchemaChanges` learns what to fill. Those inserts have to commit together with the
 * filling, since the next `Catalog` would find the numbers known and take the indexes for filled.
 */
import { RoomError } from '../RoomError'
import { MAX_TABLE_NUMBER, tableNumberOf } from '../values/ids'
import type { Validator } from '../values/validators'
import { type Schema, SYSTEM_TABLES, type TableSchema } from './schema'
import type { Sqlite } from './sqlite'

const MAX_INDEXES = 32
/**
 * 15 declared fields pass, 16 are refused.
 */
const MAX_INDEX_FIELDS = 16

export interface Index {
  number: number
  name: string
  /** With `_creationTime` and `_id` at the end, so that no two documents share a key. */
  fields: string[]
}

export interface SearchIndex {
  number: number
  name: string
  searchField: string
  filterFields: string[]
}

export interface Table {
  number: number
  name: string
  validator: Validator
  /**
   * The same object as the first of `indexes`; its entries are how `allDocuments` reaches the
   * table's documents.
   */
  byId: Index
  indexes: Index[]
  searchIndexes: SearchIndex[]
}

/** The schema's tables and indexes, under the numbers by which the database knows them. */
export class Catalog {
  readonly tables: Table[]
  /** Numbers of the indexes that the database has not seen before: they are still empty. */
  readonly newIndexes = new Set<number>()
  private readonly byName: Map<string, Table>
  private readonly byNumber: Map<number | undefined, Table>

  constructor(
    private readonly sqlite: Sqlite,
    schema: Schema,
  ) {
    this.tables = [...SYSTEM_TABLES, ...schema.tables].map((table) => this.register(table, schema.schemaValidation))
    this.byName = new Map(this.tables.map((table) => [table.name, table]))
    this.byNumber = new Map(this.tables.map((table) => [table.number, table]))
  }

  table(name: string): Table {
    const table = this.byName.get(name)
    if (!table) throw new Error(`The schema has no table "${name}".`)
    return table
  }

  tableOf(id: string): Table | undefined {
    return this.byNumber.get(tableNumberOf(id))
  }

  /**
   * An arrow function, so that `checkDocuments` can hand it over without losing its `this`.
   */
  readonly tableNameOf = (id: string): string | undefined => this.tableOf(id)?.name

  /** `name` is "table.index". */
  index(name: string): Index {
    return named(this.tableBefore(name).indexes, name)
  }

  searchIndex(name: string): SearchIndex {
    return named(this.tableBefore(name).searchIndexes, name)
  }

  private tableBefore(indexName: string): Table {
    return this.table(indexName.slice(0, indexName.indexOf('.')))
  }

  private register(table: TableSchema, isValidated: boolean): Table {
    checkIndexLimits(table)
    const name = table.tableName
    const byId = this.numbered({ name: `${name}.by_id`, fields: ['_id'] })
    // The `Set` keeps a field's first place and drops repeats: `['author', '_creationTime']`
    // becomes `['author', '_creationTime', '_id']`.
    const ordered = [{ indexDescriptor: 'by_creation_time', fields: [] }, ...table.indexes].map((index) =>
      this.numbered({
        name: `${name}.${index.indexDescriptor}`,
        fields: [...new Set([...index.fields, '_creationTime', '_id'])],
      }),
    )
    return {
      number: this.tableNumber(name),
      name,
      validator: isValidated ? table.documentType : { type: 'any' },
      byId,
      indexes: [byId, ...ordered],
      searchIndexes: table.searchIndexes.map(({ indexDescriptor, searchField, filterFields }) =>
        this.numbered({ name: `${name}.${indexDescriptor}`, searchField, filterFields }),
      ),
    }
  }

  private tableNumber(name: string): number {
    // `tableOf` finds a document's table by the number in its id, so a name seen before must get
    // its old number.
    const known = this.sqlite.text('SELECT number FROM tables WHERE name = ?', name)
    const number = known ? Number(known) : this.sqlite.run('INSERT INTO tables (name) VALUES (?)', name)
    if (number > MAX_TABLE_NUMBER) throw schemaError(`more than ${MAX_TABLE_NUMBER} tables`)
    return number
  }

  /** An index whose fields changed is another index, with another number. */
  private numbered<Definition extends { name: string }>(definition: Definition): Definition & { number: number } {
    // This text is the index's identity, down to the order of its properties: writing `fields`
    // before `name` in `register` would give these indexes new numbers, and `allDocuments` would
    // find no entries under a new `by_id`.
    const text = JSON.stringify(definition)
    const known = this.sqlite.text('SELECT number FROM indexes WHERE definition = ?', text)
    if (known) return { ...definition, number: Number(known) }
    const number = this.sqlite.run('INSERT INTO indexes (name, definition) VALUES (?, ?)', definition.name, text)
    this.newIndexes.add(number)
    return { ...definition, number }
  }
}

function named<T extends { name: string }>(indexes: T[], name: string): T {
  const index = indexes.find((one) => one.name === name)
  if (!index) throw new Error(`The schema has no index "${name}".`)
  return index
}

function checkIndexLimits({ tableName, indexes, searchIndexes }: TableSchema): void {
  // `by_id` and `by_creation_time` aren't counted, as `register` adds them later: 32 declared
  // indexes of both kinds together pass, 33 don't.
  if (indexes.length + searchIndexes.length > MAX_INDEXES) {
    throw schemaError(`more than ${MAX_INDEXES} indexes on ${tableName}`)
  }
  // `_creationTime` counts as one of the fields.
  const long = indexes.find((index) => index.fields.length >= MAX_INDEX_FIELDS)
  if (long) throw schemaError(`too many fields in the index ${tableName}.${long.indexDescriptor}`)
}

function schemaError(what: string): RoomError {
  return new RoomError('schema_mismatch', `The room's schema has ${what}: change the schema.`)
}
