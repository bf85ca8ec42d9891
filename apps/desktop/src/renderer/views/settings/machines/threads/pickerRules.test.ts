import type { T3ThreadRow } from '@varlo/protocol/t3Sharing'
import { expect, it } from 'vitest'
import { changeText, idsToShare, matching, pendingChanges, pickerRows, savedText } from './pickerRules'

const thread = (id: string, fields: Partial<T3ThreadRow> = {}): T3ThreadRow => ({
  ...{ id, title: id, project: 'shop', state: 'idle', shared: false, fromZozu: false },
  ...fields,
})
const list = {
  threads: [
    thread('old', { title: 'The API', project: 'deploy' }),
    thread('new', { updatedAt: '2026-01-01T00:00:00Z', project: 'deploy' }),
    thread('busy', { state: 'working' }),
    thread('asks', { state: 'waiting' }),
    thread('picked', { shared: true }),
    thread('room', { shared: true, fromZozu: true }),
  ],
  missing: [{ id: 'gone' }, { id: 'lost' }],
}
const rows = pickerRows(list)

it('lists what is shared first, then what needs someone, and finds each word anywhere', () => {
  expect(rows.map(({ id }) => id)).toEqual(['picked', 'room', 'asks', 'busy', 'new', 'old', 'gone', 'lost'])
  expect(matching(rows, ' Deploy  api').map(({ id }) => id)).toEqual(['old'])
})

it('saves what is ticked, without the threads from the room and the wishes that no longer count', () => {
  const draft = new Map(Object.entries({ busy: true, picked: true, room: false, lost: false, vanished: true }))
  const changes = pendingChanges(rows, draft)
  expect(idsToShare(list, changes)).toEqual(['busy', 'picked', 'gone'])
  expect(changeText(changes)).toMatch(/^Share 1 thread and stop sharing 1 thread on save\. A thread you stop/)
  expect(savedText(changes)).toBe('Shared 1 thread and stopped sharing 1 thread')
})
