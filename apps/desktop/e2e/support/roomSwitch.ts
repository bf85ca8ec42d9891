import type { Page, WebSocketRoute } from 'playwright-core'

/** Takes the room away from a window, from its next reload on. */
export async function roomSwitch(page: Page) {
  const open = new Set<WebSocketRoute>()
  let isAway = false
  const room = {
    /** False while what the window sends arrives, but no answer comes back. */
    isHeard: true,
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
    server.onMessage((message) => room.isHeard && window.send(message))
  })
  return room
}
