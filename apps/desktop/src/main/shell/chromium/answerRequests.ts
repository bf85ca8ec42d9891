import { isInSandbox, SandboxFrames } from '../sandboxFrames'
import { ourAddress, REAL_ORIGINS, realPolicy } from './addresses'
import type { DevToolsPipe, PausedRequest } from './devToolsPipe'

// The pipe doesn't say whose child a frame is, so the browser itself is told to load none inside a sandbox frame.
const NO_FRAMES_INSIDE = ['content-security-policy', "frame-src 'none'"] as const

export interface RequestRules {
  topFrameId: string
  /** The real origin that the top frame must stay on. */
  home: string
  respond(address: URL): Promise<Response>
  onLeave(address: string): void
}

/** No server stands behind our origins: their requests are answered over the pipe. */
export async function answerRequests(pipe: DevToolsPipe, rules: RequestRules): Promise<void> {
  const sandboxFrames = new SandboxFrames<string>()
  pipe.on('Fetch.requestPaused', (paused) => {
    const { requestId, request, frameId, resourceType } = paused
    const address = ourAddress(request.url)
    if (isLeaving(paused, rules)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      if (!paused.redirectedRequestId) rules.onLeave(request.url + (request.urlFragment ?? ''))
    } else if (resourceType === 'Document' && !sandboxFrames.mayNavigate(frameId, address ?? request.url)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (address) void fulfil(pipe, requestId, address, rules)
    else pipe.tell('Fetch.continueRequest', { requestId })
  })
  // Once, and on the browser's own session: so it covers frames and workers too.
  const patterns = [...REAL_ORIGINS.map((origin) => ({ urlPattern: `${origin}/*` })), { resourceType: 'Document' }]
  await pipe.send('Fetch.enable', { patterns })
}

function isLeaving({ request, frameId, resourceType }: PausedRequest, { topFrameId, home }: RequestRules): boolean {
  return resourceType === 'Document' && frameId === topFrameId && !request.url.startsWith(`${home}/`)
}

async function fulfil(
  pipe: DevToolsPipe,
  requestId: string,
  address: string,
  { respond }: RequestRules,
): Promise<void> {
  try {
    const response = await respond(new URL(address))
    const headers = [...response.headers, ...(isInSandbox(address) ? [NO_FRAMES_INSIDE] : [])]
    pipe.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responseHeaders: headers.map(([name, value]) => ({
        name,
        value: name === 'content-security-policy' ? realPolicy(value) : value,
      })),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    })
  } catch {
    pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
  }
}
