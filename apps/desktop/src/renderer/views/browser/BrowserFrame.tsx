/*
 * Plays the shared browser inside a sandboxed iframe and talks to it through window messages. The
 * frame first says it is ready, and the app answers once with the embed URL, the ticket and the
 * current volume. From then on the frame reports its state and the app posts volume changes. Each
 * message accepted from the frame updates the note shown with it, may be logged, and goes on to
 * the caller's onEvent.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { frameOrigin } from '../../../shared/origins'
import {
  type AppMessage,
  type BrowserFrameMessage,
  FROM_APP,
  readFrameMessage,
} from '../../browser-frame/browserFrameMessage'
import { log } from '../../lib/reports/log'

/**
 * States without an entry here, except 'playing', show 'Connecting…' instead.
 */
const PLACEHOLDERS: Record<string, string> = { failed: 'Connection lost', waiting: 'Waiting for browser…' }

interface BrowserFrameProps {
  connect: { embedUrl: string; ticket: string }
  volume: number
  title: string
  onEvent: (event: BrowserFrameMessage) => void
}

/**
 * The key remounts the frame for each new ticket. Without it the iframe and isTicketSent would
 * survive, and the new ticket would not be sent.
 */
export function BrowserFrame(props: BrowserFrameProps) {
  return <TicketFrame key={props.connect.ticket} {...props} />
}

export function StageNote({ children }: { children: string }) {
  return (
    <p className="browser-stage-note" role="status">
      {children}
    </p>
  )
}

function TicketFrame({ connect: { embedUrl, ticket }, volume, title, onEvent }: BrowserFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  // A ref, because no render depends on it, and both the message handler and the volume effect
  // need its current value.
  const isTicketSent = useRef(false)
  const [state, setState] = useState('waiting')

  // An effect event sees the latest props, so the listener can be registered once and still use
  // the current volume and onEvent.
  const hear = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    // Messages from other windows arrive at the same listener, so the source has to be this very
    // iframe before the data is read.
    const message = source === frame.current?.contentWindow && readFrameMessage(data)
    if (!message) return
    // A repeated 'ready' still reaches onEvent but doesn't send the ticket again.
    if (message.type === 'ready' && !isTicketSent.current)
      post(frame.current, { type: 'connect', embedUrl, ticket, volume })
    if (message.type === 'ready') isTicketSent.current = true
    if (message.type === 'state') setState(message.state)
    // Both look the same on the stage. The caller gets the message itself and can tell them apart.
    if (message.type === 'error' || message.type === 'ended') setState('failed')
    logMessage(message)
    onEvent(message)
  })

  useEffect(() => {
    const life = new AbortController()
    window.addEventListener('message', (event) => hear(event), { signal: life.signal })
    return () => life.abort()
  }, [])

  useEffect(() => {
    // Before the ticket is sent there is nothing to post, since the connect message will carry the
    // volume of that moment.
    if (isTicketSent.current) post(frame.current, { type: 'volume', volume })
  }, [volume])

  return (
    <>
      <iframe
        ref={frame}
        title={title}
        src={`${frameOrigin('browser')}/browser-frame.html`}
        sandbox="allow-scripts allow-same-origin"
        allow="autoplay; clipboard-write"
        referrerPolicy="no-referrer"
        data-playing={state === 'playing' || undefined}
      />
      {state !== 'playing' && <StageNote>{PLACEHOLDERS[state] ?? 'Connecting…'}</StageNote>}
    </>
  )
}

/**
 * The target origin makes the platform drop the message if the iframe shows a page from elsewhere,
 * which keeps the ticket from it.
 */
function post(frame: HTMLIFrameElement | null, message: AppMessage): void {
  frame?.contentWindow?.postMessage({ source: FROM_APP, ...message }, frameOrigin('browser'))
}

/**
 * An error is logged without its details, and a reason is cut to 60 characters. 'ready' isn't
 * logged.
 */
function logMessage(message: BrowserFrameMessage): void {
  if (message.type === 'state') {
    log[message.state === 'failed' ? 'warn' : 'info']('browser', 'shared browser', { state: message.state })
  } else if (message.type === 'error') {
    log.warn('browser', 'shared browser error')
  } else if (message.type !== 'ready') {
    log.info('browser', `shared browser ${message.type}`, { why: message.reason.slice(0, 60) })
  }
}
