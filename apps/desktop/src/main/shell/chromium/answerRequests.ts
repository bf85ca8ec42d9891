import { ourAddress, REAL_ORIGINS, realPolicy } from './addresses'
import type { DevToolsPipe, PausedRequest } from './devToolsPipe'

export interface RequestRules {
  topFrameId: string
  /** The real origin that the top frame must stay on. */
  home: string
  respond(address: URL): Promise<Response>
  onLeave(address: string): void
}

/** No server stands behind our origins: their requests are answered over the pipe. */
export async function answerRequests(pipe: DevToolsPipe, rules: RequestRules): Promise<void> {
  pipe.on('Fetch.requestPaused', (paused) => {
    const { requestId, request } = paused
    const address = ourAddress(request.url)
    if (isLeaving(paused, rules)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      if (!paused.redirectedRequestId) rules.onLeave(request.url + (request.urlFragment ?? ''))
    } else if (address) void fulfil(pipe, requestId, () => rules.respond(new URL(address)))
    else pipe.tell('Fetch.continueRequest', { requestId })
  })
  // Once, and on the browser's own session: so it covers frames and workers too.
  const patterns = [...REAL_ORIGINS.map((origin) => ({ urlPattern: `${origin}/*` })), { resourceType: 'Document' }]
  await pipe.send('Fetch.enable', { patterns })
}

function isLeaving({ request, frameId, resourceType }: PausedRequest, { topFrameId, home }: RequestRules): boolean {
  return resourceType === 'Document' && frameId === topFrameId && !request.url.startsWith(`${home}/`)
}

async function fulfil(pipe: DevToolsPipe, requestId: string, respond: () => Promise<Response>): Promise<void> {
  try {
    const response = await respond()
    pipe.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({
        name,
        value: name === 'content-security-policy' ? realPolicy(value) : value,
      })),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    })
  } catch {
    pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
  }
}
