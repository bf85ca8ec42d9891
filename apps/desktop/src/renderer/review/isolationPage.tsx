import { useState } from 'react'
import { type BrowserFrameMessage, FROM_FRAME } from '../browser-frame/browserFrameMessage'
import { Button } from '../components/Button'
import { Attachments } from '../components/chat/attachments/Attachments'
import { PdfFrame } from '../components/files/PdfFrame'
import { MessageBody } from '../components/MessageBody'
import { localStore } from '../lib/preferences/storage'
import { BrowserFrame } from '../views/browser/BrowserFrame'
import { HOSTILE_PAGE, hostilePdf, SESSION_KEY } from './hostileContent'
import { doNothing, show } from './reviewPage'

// It stands for a session of the app, and guards nothing.
const MARKER = 'demo-login-marker-q7k2x'
const NOT_A_SESSION = 'https://example.com/not-hyperbeam?token=sample'
const PINS = [{ commentId: 'c1', n: 1, pin: { kind: 'page', page: 1, x: 0.2, y: 0.1 } }] as const

/** Whoever tries the keyboard serves this file. */
const KEYBOARD_PDF = {
  index: 0,
  name: 'Keyboard test.pdf',
  kind: 'pdf',
  contentType: 'application/pdf',
  size: 512,
  url: 'http://127.0.0.1:9876/pdf-keyboard.pdf',
} as const

if (location.hash === '#pdf-keyboard') {
  show(
    <main className="review-column">
      <Button>Outside the viewer</Button>
      <Attachments attachments={[KEYBOARD_PDF]} />
    </main>,
  )
} else {
  localStore.write(SESSION_KEY, MARKER)
  // biome-ignore lint/suspicious/noDocumentCookie: it must be there before the frames load, and the cookie store is slower
  document.cookie = `varlo_session=${MARKER}; path=/`
  show(
    <main className="review-column">
      <h1 id="app-title">Message renderer harness</h1>
      <MessageBody format="html" body={HOSTILE_PAGE} title="Hostile page" />
      <BrowserFrameCheck />
      <div className="review-pdf">
        <PdfFrame data={hostilePdf()} title="Posted PDF" pins={PINS} onPlace={doNothing} onSelect={doNothing} />
      </div>
    </main>,
  )
}

function BrowserFrameCheck() {
  const [attempt, setAttempt] = useState(1)
  const [events, setEvents] = useState<BrowserFrameMessage[]>([])
  return (
    <>
      <Button id="browser-frame-reconnect" onClick={() => setAttempt(attempt + 1)}>
        Reconnect
      </Button>
      <BrowserFrame
        connect={{ embedUrl: NOT_A_SESSION, ticket: `isolation-check-${attempt}` }}
        volume={1}
        title="Shared browser frame"
        onEvent={(event) => setEvents((before) => [...before, event])}
      />
      <pre id="browser-frame-report">{JSON.stringify(events.map((event) => ({ source: FROM_FRAME, ...event })))}</pre>
    </>
  )
}
