import { refusalReason } from '@varlo/protocol/refusals'
import { openTestRoom, type TestRoom, type TestRoomOptions } from '@varlo/room-host/testing'
import { onTestFinished } from 'vitest'
import type { DataModel } from '../../convex/_generated/dataModel'

export type Room = TestRoom<DataModel>

/** A room in memory that ends with the test. */
export async function openRoom(options?: TestRoomOptions): Promise<Room> {
  const room = await openTestRoom<DataModel>(options)
  onTestFinished(() => room.close())
  return room
}

/** The code that a call is refused with; "accepted" when it isn't. */
export async function refusalOf(call: Promise<unknown>): Promise<string> {
  try {
    await call
    return 'accepted'
  } catch (error) {
    const reason = refusalReason(error)
    if (!reason) throw error
    return reason.code
  }
}

/** Calls by name over HTTP, as the command line does. */
export async function callOverHttp(room: Pick<Room, 'fetch'>, key: string, fn: string, args?: object) {
  const headers = { authorization: `Bearer ${key}` }
  const response = await room.fetch('/api/v1/call', { method: 'POST', headers, body: JSON.stringify({ fn, args }) })
  return { status: response.status, ...(await response.json()) }
}
