import Hyperbeam, { type HyperbeamEmbed } from '@hyperbeam/web'
import { messageOf } from '@varlo/protocol/messageOf'
import { type BrowserFrameMessage, FROM_FRAME, readAppMessage } from './browserFrameMessage'

const START_WAIT_MS = 10_000

const app = window.parent
// A frame connects once. Another try is a new ticket in a new frame.
let connected = false
let client: HyperbeamEmbed | undefined
let level = 1

window.addEventListener('message', ({ source, data }) => {
  const message = source === app ? readAppMessage(data) : null
  if (message === 'bad-connect') return connected || tell({ type: 'error', message: 'Invalid browser URL.' })
  if (!message || (message.type === 'connect' && connected)) return
  level = message.volume
  if (client) client.volume = level
  if (message.type === 'connect') void connect(message.embedUrl, message.ticket)
})
tell({ type: 'ready' })
tell({ type: 'state', state: 'waiting' })

function tell(message: BrowserFrameMessage): void {
  app.postMessage({ source: FROM_FRAME, ...message }, '*')
}

async function connect(embedUrl: string, ticket: string): Promise<void> {
  connected = true
  tell({ type: 'state', state: 'connecting' })
  try {
    client = await Hyperbeam(document.getElementById('browser') as HTMLDivElement, embedUrl, {
      webhookUserdata: { ticket },
      timeout: START_WAIT_MS,
      volume: level,
      onConnectionStateChange: ({ state }) => tell({ type: 'state', state }),
      onCloseWarning: ({ type, deadline }) => tell({ type: 'closing', inMs: deadline?.delay ?? null, reason: type }),
      onDisconnect: ({ type }) => tell({ type: 'ended', reason: type }),
    })
    client.volume = level
  } catch (error) {
    tell({ type: 'error', message: messageOf(error) })
  }
}
