import type { RequestFilter, ResponseHeaders } from '../desktopShell'
import { isInSandbox, KeptFrames } from '../keptFrames'
import { ourAddress, REAL_ORIGINS, realPolicy } from './addresses'
import type { DevToolsPipe, PausedRequest } from './devToolsPipe'
import type { Answer, Answerer } from './readAhead'

// The pipe doesn't say whose child a frame is, so the browser itself is told to load none inside a sandbox frame.
const NO_FRAMES_INSIDE = ['content-security-policy', "frame-src 'none'"] as const
const LOOPBACK_PAGES = { urlPattern: 'http://127.0.0.1:*', resourceType: 'Document', requestStage: 'Response' }

export interface RequestRules {
  topFrameId: string
  /** The real origin that the top frame must stay on. */
  home: string
  answer: Answerer
  filter: RequestFilter
  onLeave(address: string): void
}

/** No server stands behind our origins: their requests are answered over the pipe. */
export async function answerRequests(pipe: DevToolsPipe, rules: RequestRules): Promise<void> {
  const keptFrames = new KeptFrames<string>()
  pipe.on('Fetch.requestPaused', (paused) => {
    const { requestId, request, frameId, resourceType } = paused
    const address = ourAddress(request.url)
    if (paused.responseStatusCode || paused.responseErrorReason) void filterResponse(pipe, paused, rules.filter)
    else if (isHeldBack(request.url, rules.filter)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    } else if (isLeaving(paused, rules)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      if (!paused.redirectedRequestId) rules.onLeave(request.url + (request.urlFragment ?? ''))
    } else if (resourceType === 'Document' && !keptFrames.mayNavigate(frameId, address ?? request.url)) {
      pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (address) void fulfil(pipe, requestId, address, rules)
    else pipe.tell('Fetch.continueRequest', { requestId })
  })
  // Once, and on the browser's own session: so it covers frames and workers too.
  const origins = [...REAL_ORIGINS, ...(rules.filter.guarded?.origins ?? [])]
  const patterns = [
    ...origins.map((origin) => ({ urlPattern: `${origin}/*` })),
    { resourceType: 'Document' },
    LOOPBACK_PAGES,
  ]
  await pipe.send('Fetch.enable', { patterns })
}

/** The browser heeds no change of framing headers in a response that goes on, so the whole of it is given anew. */
async function filterResponse(pipe: DevToolsPipe, paused: PausedRequest, filter: RequestFilter): Promise<void> {
  const { requestId, request, responseStatusCode: responseCode, responseHeaders = [] } = paused
  const given: ResponseHeaders = Object.create(null)
  for (const { name, value } of responseHeaders) given[name] = [...(given[name] ?? []), value]
  const headers = responseCode === undefined ? undefined : filter.frameHeaders?.(request.url, given)
  if (!headers) return pipe.tell('Fetch.continueRequest', { requestId })
  // A redirect has no body to ask for.
  const answer = await pipe
    .send('Fetch.getResponseBody', { requestId })
    .catch(() => ({ body: '', base64Encoded: true }))
  pipe.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode,
    responseHeaders: Object.entries(headers).flatMap(([name, values]) =>
      values.map((value) => realHeader(name, value)),
    ),
    body: answer.base64Encoded ? answer.body : Buffer.from(answer.body).toString('base64'),
  })
}

function isHeldBack(address: string, { guarded }: RequestFilter): boolean {
  return guarded?.origins.some((origin) => address.startsWith(`${origin}/`)) === true && !guarded.allows()
}

function isLeaving({ request, frameId, resourceType }: PausedRequest, { topFrameId, home }: RequestRules): boolean {
  return resourceType === 'Document' && frameId === topFrameId && !request.url.startsWith(`${home}/`)
}

async function fulfil(pipe: DevToolsPipe, requestId: string, address: string, { answer }: RequestRules): Promise<void> {
  try {
    pipe.tell('Fetch.fulfillRequest', { requestId, ...(await answer(address)) })
  } catch {
    pipe.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
  }
}

export async function answerWith(response: Response, address: string): Promise<Answer> {
  const headers = [...response.headers, ...(isInSandbox(address) ? [NO_FRAMES_INSIDE] : [])]
  return {
    responseCode: response.status,
    responseHeaders: headers.map(([name, value]) => realHeader(name, value)),
    body: Buffer.from(await response.arrayBuffer()).toString('base64'),
  }
}

function realHeader(name: string, value: string) {
  return { name, value: name.toLowerCase() === 'content-security-policy' ? realPolicy(value) : value }
}
