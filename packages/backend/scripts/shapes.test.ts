import { defineSchema, defineTable } from 'convex/server'
import { type PropertyValidators, v } from 'convex/values'
import { describe, expect, it } from 'vitest'
import { compareShapes, type Shapes, shapesOf } from './shapes'

const text = v.string()
const task = { title: text, state: v.union(v.literal('open'), v.literal('done')), by: v.id('members') }
const prompt = v.union(v.object({ kind: v.literal('ask'), text }), v.object({ kind: v.literal('allow') }))

function tasks(fields: PropertyValidators): Shapes {
  return new Map(shapesOf('table', defineSchema({ tasks: defineTable(fields) })))
}

function ended(fields: PropertyValidators): Shapes {
  return new Map(shapesOf('message', defineSchema({ terminal_ended: defineTable(fields) })))
}

const written = (shapes: Shapes) => compareShapes('', shapes).text

describe('what rooms hold still fits', () => {
  it.each<[string, PropertyValidators, PropertyValidators, string?]>([
    ['after a new optional field', task, { ...task, color: v.optional(text) }],
    ['after a wider field', task, { ...task, state: text, by: text, title: v.union(text, v.null()) }],
    ['after an optional one inside a union', { prompt }, { prompt: v.union(...prompt.members, v.null()) }],
    ['not after a new required field', task, { ...task, color: text }, '`tasks.color`'],
    ['not when an optional one is required', { at: v.optional(text) }, { at: text }, '`tasks.at`'],
    ['not without an old field', task, { title: text, state: task.state }, '`tasks.by`'],
    ['not with a word less', task, { ...task, state: v.literal('open') }, 'Let it be "done" too'],
    [
      'not when a record in a union asks for more',
      { prompt },
      { prompt: v.union(v.object({ kind: v.literal('ask'), text, at: text }), prompt.members[1]) },
      '`tasks.prompt.at`',
    ],
  ])('%s', (_case, before, now, fault) => {
    const { faults } = compareShapes(written(tasks(before)), tasks(now))
    expect(faults).toEqual(fault ? [expect.stringContaining(fault)] : [])
  })

  it('also what either of two merged branches took', () => {
    const branch = (word: string) => tasks({ state: v.union(v.literal('open'), v.literal(word)) })
    const merged = written(branch('later')) + written(branch('parked'))
    expect(compareShapes(merged, branch('parked')).faults).toEqual([expect.stringContaining('"later"')])
  })

  it('also in a table that left and comes back', () => {
    const without = compareShapes(written(tasks(task)), ended({ terminalId: text }))
    expect(
      compareShapes(without.text, new Map([...ended({ terminalId: text }), ...tasks({ title: text })])).faults,
    ).toEqual([expect.stringContaining('`tasks.by`')])
  })
})

it.each<[string, PropertyValidators, string]>([
  ['an older room would refuse', { terminalId: text, reason: v.optional(text) }, 'older rooms refuse'],
  ['an older bridge would be refused for', { terminalId: text, code: text }, 'older bridges say'],
])("notices a change of a bridge's message that %s", (_case, now, fault) => {
  expect(compareShapes(written(ended({ terminalId: text })), ended(now)).faults).toEqual([
    expect.stringContaining(fault),
  ])
})
