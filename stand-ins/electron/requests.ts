import type { Session } from './browser'
import { isPrevented } from './events'
import { protocol } from './protocol'
import { defaultSession } from './session'
import { fromPage, policyToPage, toPage } from './setting'
import type { Frame } from './window'

type Headers = Record<string, string[]>

interface Paused {
  requestId: string
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> }
  frameId: string
  resourceType: string
  redirectedRequestId?: string
  responseStatusCode?: number
  responseErrorReason?: string
  responseHeaders?: { name: string; value: string }[]
}

/** Plays Electron's network: its events for navigations, its filters, and the schemes that the app serves. */
export async function answerRequests(browser: Session, frames: Map<string, Frame>): Promise<void> {
  browser.on('Fetch.requestPaused', async (paused: Paused) => {
    const { requestId, frameId } = paused
    const errorReason = await answer(browser, frames.get(frameId), paused).catch(() => 'Failed' as const)
    // The page may have gone meanwhile.
    if (errorReason) await browser.send('Fetch.failRequest', { requestId, errorReason }).catch(() => {})
  })
  const patterns = [{ urlPattern: '*' }, { resourceType: 'Document' as const, requestStage: 'Response' as const }]
  await browser.send('Fetch.enable', { patterns })
}

/** Resolves to why the request has to fail, if it has to. */
async function answer(browser: Session, frame: Frame | undefined, paused: Paused) {
  const { requestId, request, resourceType } = paused
  const url = fromPage(request.url) + (request.urlFragment ?? '')
  const isPage = resourceType === 'Document'
  const type = !isPage ? resourceType.toLowerCase() : frame?.parent === null ? 'mainFrame' : 'subFrame'
  const details = { url, resourceType: type }
  if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
    return filterResponse(browser, paused, details)
  }
  if (isPage && (!frame || isStopped(frame, url, paused.redirectedRequestId !== undefined))) return 'Aborted'
  const verdict = await defaultSession.webRequest.ask<{ cancel?: boolean }>('onBeforeRequest', details)
  if (verdict?.cancel) return 'BlockedByClient'

  const respond = protocol.handlers.get(new URL(url).protocol.slice(0, -1))
  if (!respond) return void (await browser.send('Fetch.continueRequest', { requestId }))
  const response = await respond(new Request(url, { method: request.method, headers: request.headers }))
  const headers = Object.fromEntries([...response.headers].map(([name, value]) => [name, [value]]))
  const body = Buffer.from(await response.arrayBuffer()).toString('base64')
  return fulfil(browser, requestId, response.status, headers, body)
}

async function filterResponse(browser: Session, paused: Paused, details: { url: string; resourceType: string }) {
  const { requestId, responseStatusCode = 200 } = paused
  const responseHeaders: Headers = {}
  for (const { name, value } of paused.responseHeaders ?? []) {
    responseHeaders[name] = [...(responseHeaders[name] ?? []), value]
  }
  const response = { ...details, responseHeaders }
  const changed = await defaultSession.webRequest.ask<{ responseHeaders?: Headers }>('onHeadersReceived', response)
  if (!changed?.responseHeaders) return void (await browser.send('Fetch.continueRequest', { requestId }))
  const { body } = await browser.send('Fetch.getResponseBody', { requestId })
  return fulfil(browser, requestId, responseStatusCode, changed.responseHeaders, body)
}

/** Electron asks about what the page does, never about what the app does itself. */
function isStopped(frame: Frame, url: string, isRedirect: boolean): boolean {
  const { contents } = frame
  const isMainFrame = frame.parent === null
  const details = { url, frame, isMainFrame }
  if (isRedirect) return isPrevented(contents, 'will-redirect', details)
  if (isMainFrame && contents.isSentByApp) {
    contents.isSentByApp = false
    return false
  }
  if (isPrevented(contents, 'will-frame-navigate', details)) return true
  return isMainFrame && isPrevented(contents, 'will-navigate', details)
}

async function fulfil(browser: Session, requestId: string, responseCode: number, headers: Headers, body: string) {
  const responseHeaders = Object.entries(headers).flatMap(([name, values]) =>
    values.map((value) => {
      if (name.toLowerCase() === 'content-security-policy') return { name, value: policyToPage(value) }
      return { name, value: name.toLowerCase() === 'location' ? toPage(value) : value }
    }),
  )
  await browser.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body })
}
