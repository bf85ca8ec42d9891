import { fileURLToPath } from 'node:url'
import { ConvexClient, type ConvexClientOptions } from 'convex/browser'
import { onTestFinished } from 'vitest'
import { openTestRoom, startTestHost, type TestHost, type TestRoom } from '../src/testing'
import type { DataModel } from './fixture/server'

export const FIXTURE = fileURLToPath(new URL('./fixture', import.meta.url))
export const ADA = { name: 'Ada', email: 'ada@example.com' }
export const PATIENTLY = { timeout: 20_000, interval: 10 }

export async function openFixtureRoom(): Promise<TestRoom<DataModel>> {
  const room = await openTestRoom<DataModel>({ functions: FIXTURE })
  onTestFinished(() => room.close())
  return room
}

export async function tickLabels(room: TestRoom<DataModel>): Promise<string[]> {
  const ticks = await room.run((ctx) => ctx.db.query('ticks').collect())
  return ticks.map((tick) => tick.label)
}

export async function startFixtureHost(functions = FIXTURE): Promise<TestHost> {
  const host = await startTestHost({ functions })
  onTestFinished(() => host.stop())
  return host
}

export function connectClient({ url }: TestHost, options?: ConvexClientOptions): ConvexClient {
  const client = new ConvexClient(url, { logger: false, ...options })
  onTestFinished(() => client.close())
  return client
}
