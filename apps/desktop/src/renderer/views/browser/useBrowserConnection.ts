import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect, useRef, useState } from 'react'
import type { BrowserFrameMessage } from '../../browser-frame/browserFrameMessage'
import { track } from '../../lib/reports/analytics'
import { beatAlone } from '../../lib/room/beatAlone'
import { useAct } from '../../lib/session'
import type { BrowserConnection } from './panelData'

const WATCH_EVERY_MS = 15_000

interface Ticket {
  browserId: Id<'browsers'>
  embedUrl: string
  ticket: string
}

/** Keeps this viewer in the browser that is live, with a new ticket for each attempt. */
export function useBrowserConnection(browserId: Id<'browsers'> | undefined) {
  const join = useAct(api.browsers.join)
  const watch = useAct(api.browsers.watch)
  const leave = useAct(api.browsers.leave)
  const [attempt, setAttempt] = useState(0)
  const [connect, setConnect] = useState<Ticket>()
  const [connection, setConnection] = useState<BrowserConnection>()
  const opened = useRef<Id<'browsers'>>(undefined)

  useEffect(() => {
    if (!browserId) return
    const timer = setInterval(
      beatAlone(() => watch({ browserId })),
      WATCH_EVERY_MS,
    )
    return () => {
      clearInterval(timer)
      void leave({ browserId })
    }
  }, [browserId, watch, leave])

  useEffect(() => {
    if (!browserId) return
    let isNewest = true
    setConnection({ state: 'connecting' })
    void join({ browserId }).then((answer) => {
      if (!isNewest) return
      if (!answer) return setConnection({ state: 'error', message: "Couldn't connect to browser." })
      setConnect({ browserId, ...answer })
      if (opened.current !== browserId) track('shared_browser_opened')
      opened.current = browserId
    })
    return () => {
      isNewest = false
      setConnect(undefined)
      setConnection(undefined)
    }
  }, [browserId, attempt, join])

  return {
    connect: connect?.browserId === browserId ? connect : undefined,
    connection,
    reconnect: () => setAttempt((count) => count + 1),
    onEvent: (event: BrowserFrameMessage) => setConnection((before) => connectionAfter(event, before)),
  }
}

function connectionAfter(event: BrowserFrameMessage, before: BrowserConnection | undefined) {
  switch (event.type) {
    case 'ready':
      return before
    case 'state':
      return event.state === 'waiting' ? undefined : { state: event.state }
    case 'closing':
      return { state: 'closing', closingInMs: event.inMs }
    case 'ended':
      return {
        state: 'ended',
        message: event.reason === 'unauthorized' ? 'Browser access denied.' : 'Browser disconnected.',
      }
    case 'error':
      return { state: 'error', message: event.message }
  }
}
