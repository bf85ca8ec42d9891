import type { WithoutSystemFields } from 'convex/server'
import type { Doc, Id, TableNames } from '../../convex/_generated/dataModel'
import type { Room } from './rooms'

/** What months leave behind: copies of a row that the room wrote, each with fields of its own. */
export async function copyRow<Table extends TableNames>(
  room: Room,
  table: Table,
  id: Id<Table>,
  count: number,
  fieldsOf: (index: number) => Partial<Doc<Table>>,
): Promise<void> {
  await room.run(async ({ db }) => {
    const row = await db.get(id)
    if (!row) throw new Error('The row to copy is missing.')
    const { _id, _creationTime, ...fields } = row
    for (let index = 0; index < count; index++) {
      await db.insert(table, { ...fields, ...fieldsOf(index) } as WithoutSystemFields<Doc<Table>>)
    }
  })
}
