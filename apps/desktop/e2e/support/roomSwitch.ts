import { setTimeout as passed } from 'node:timers/promises'
import type { Page, WebSocketRoute } from 'playwright-core'

const KEY = 'idempotencyKey'
const UNKNOWN_KEY = 'keyOfTomorrow'
const KEYLESS = /"(comments:add|comments:reply|threads:send|runs:reply)"/

/** Takes the room away from a window, from its next reload on. */
export async function roomSwitch(page: Page) {
  const open = new Set<WebSocketRoute>()
  let isAway = false
  const room = {
    /** False while what the window sends arrives, but no answer comes back. */
    isHeard: true,
    /** How long each message is on its way. */
    delayMs: 0,
    /** As one that is older than the window, it knows no key for some of what is sent. */
    isOlder: false,
    leave() {
      isAway = true
      for (const socket of open) void socket.close()
      open.clear()
    },
    comeBack() {
      isAway = false
    },
  }
  await page.routeWebSocket(/\/sync/, (window) => {
    if (isAway) return void window.close()
    open.add(window)
    const server = window.connectToServer()
    const [toServer, toWindow] = [wayOf(room), wayOf(room)]
    window.onMessage((message) => {
      const isRefused = room.isOlder && KEYLESS.test(String(message))
      const sent = isRefused ? String(message).replaceAll(`"${KEY}":`, `"${UNKNOWN_KEY}":`) : message
      toServer(() => server.send(sent))
    })
    server.onMessage((message) => {
      const heard = String(message).replaceAll(`no argument ${UNKNOWN_KEY}`, `no argument ${KEY}`)
      if (room.isHeard) toWindow(() => window.send(heard))
    })
  })
  return room
}

/** No message overtakes another, also when the way has become shorter meanwhile. */
function wayOf(room: { delayMs: number }) {
  let last: Promise<unknown> = Promise.resolve()
  return (deliver: () => void) => {
    last = Promise.all([last, room.delayMs > 0 && passed(room.delayMs)]).then(deliver)
  }
}
