import { neededRoomFeature, vBridgeMessage } from '@varlo/protocol'
import type { Schema } from '@varlo/room-host/store/schema'
import type { Validator } from '@varlo/room-host/values/validators'
import { defineSchema, defineTable } from 'convex/server'
import schema from '../convex/schema'
import { findNarrowing } from './narrowing'

// What a room holds outlasts an update, and so do the bridges and rooms of people who haven't updated yet. `shapes.txt`
// keeps what those hold and say, a line for each field, so that a change which would end them is noticed.

/** By names such as "table tasks" and "message terminal_ended". */
export type Shapes = Map<string, Validator>

/** What `shapes.txt` must say from now on, and a sentence for each change that it can't take. */
export function compareShapes(earlier: string, now = currentShapes()): { text: string; faults: string[] } {
  const before = readShapes(earlier)
  // A table that has left keeps its documents, which must still fit should it come back.
  const all = new Map([...before, ...now])
  const faults = [...all.keys()].map((name) => findFault(name, before, now)).filter((fault) => fault !== undefined)
  return { text: writeShapes(all), faults: before.size > 0 ? faults : [] }
}

const ROOMS_HOLD = "rooms hold documents that it refuses, and wouldn't start"
const BRIDGES_SAY = 'older bridges say what it refuses, which ends them'
const ROOMS_REFUSE = 'older rooms refuse it, which ends the bridge'
const NAME_A_FEATURE = "Name the feature that it needs (`features.ts`) in place of 'version_1'."
const SAY_IT_APART = 'Take it back, and say it in a message of its own that needs a feature (`features.ts`).'

function findFault(name: string, before: Shapes, now: Shapes): string | undefined {
  const [kind, word = ''] = name.split(' ')
  const [earlier, present] = [before.get(name), now.get(name)]
  const tell = (path: string, why: string, mend: string) => `\`${word}${path}\`: ${why}. ${mend}`

  const narrowing = earlier && present && findNarrowing(earlier, present)
  if (narrowing) return tell(narrowing.path, kind === 'table' ? ROOMS_HOLD : BRIDGES_SAY, narrowing.mend)
  if (kind === 'table') return undefined
  if (!present) return tell('', BRIDGES_SAY, 'Keep it.')
  if (!earlier) return needsFeature(word) ? undefined : tell('', ROOMS_REFUSE, NAME_A_FEATURE)
  const widening = findNarrowing(present, earlier)
  return widening && tell(widening.path, ROOMS_REFUSE, SAY_IT_APART)
}

function needsFeature(type: string): boolean {
  const message = vBridgeMessage.members.find(({ fields }) => fields.type.value === type)
  return message !== undefined && neededRoomFeature(message.fields.type.value) !== undefined
}

function currentShapes(): Shapes {
  const messages = vBridgeMessage.members.map((shape) => [shape.fields.type.value, defineTable(shape)])
  return new Map([...shapesOf('table', schema), ...shapesOf('message', defineSchema(Object.fromEntries(messages)))])
}

export function shapesOf(kind: 'table' | 'message', described: object): [string, Validator][] {
  // Convex's types leave out `export`, by which a deployment reads a schema.
  const { tables }: Schema = JSON.parse((described as { export(): string }).export())
  return tables.map(({ tableName, documentType }) => [`${kind} ${tableName}`, documentType])
}

function writeShapes(shapes: Shapes): string {
  const lines = [...shapes].flatMap(([name, shape]) => {
    if (shape.type !== 'object') return [`${name} ${JSON.stringify(shape)}`]
    const fields = Object.entries(shape.value)
    return fields.map(
      ([field, { optional, fieldType }]) => `${name}.${field}${optional ? '?' : ''} ${JSON.stringify(fieldType)}`,
    )
  })
  return `${lines.sort().join('\n')}\n`
}

/** A field stands there twice once two branches that changed it were merged: rooms hold what either of them took. */
function readShapes(text: string): Shapes {
  const shapes: Shapes = new Map()
  for (const [, name = '', field, isOptional, json = ''] of text.matchAll(/^(\w+ \w+)(?:\.(\w+)(\??))? (.+)$/gm)) {
    const shape = shapes.get(name)
    if (!field) shapes.set(name, JSON.parse(json))
    else {
      const fields = shape?.type === 'object' ? shape.value : {}
      const other = fields[field]
      const fieldType: Validator = JSON.parse(json)
      fields[field] = {
        fieldType: other ? { type: 'union', value: [other.fieldType, fieldType] } : fieldType,
        optional: isOptional === '?' || other?.optional === true,
      }
      shapes.set(name, { type: 'object', value: fields })
    }
  }
  return shapes
}
