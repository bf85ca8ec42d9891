import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { openTestRoom, type TestRoom } from '../src/testing'
import type { DataModel } from './fixture/server'

export const FIXTURE = fileURLToPath(new URL('./fixture', import.meta.url))
export const ADA = { name: 'Ada', email: 'ada@example.com' }

export async function openFixtureRoom(): Promise<TestRoom<DataModel>> {
  const room = await openTestRoom<DataModel>({ functions: FIXTURE })
  onTestFinished(() => room.close())
  return room
}

export async function tickLabels(room: TestRoom<DataModel>): Promise<string[]> {
  const ticks = await room.run((ctx) => ctx.db.query('ticks').collect())
  return ticks.map((tick) => tick.label)
}
