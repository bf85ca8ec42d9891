/*
 * Describes a schema as plain data, and adds the two tables that `Catalog` registers ahead of the
 * schema's own, with validators that admit anything.
 */
import type { Validator } from '../values/validators'

export interface TableSchema {
  tableName: string
  documentType: Validator
  indexes: { indexDescriptor: string; fields: string[] }[]
  searchIndexes: { indexDescriptor: string; searchField: string; filterFields: string[] }[]
}

/** What `defineSchema(…).export()` gives. */
export interface Schema {
  tables: TableSchema[]
  /**
   * When false, `Catalog` puts a validator that admits anything in place of each `documentType`.
   */
  schemaValidation: boolean
}

export const FILES_TABLE = '_storage'
export const JOBS_TABLE = '_scheduled_functions'

export const SYSTEM_TABLES: TableSchema[] = [
  { tableName: FILES_TABLE, documentType: { type: 'any' }, indexes: [], searchIndexes: [] },
  {
    tableName: JOBS_TABLE,
    documentType: { type: 'any' },
    indexes: [
      { indexDescriptor: 'by_state', fields: ['state.kind', 'scheduledTime'] },
      { indexDescriptor: 'by_completed', fields: ['completedTime'] },
    ],
    searchIndexes: [],
  },
]
