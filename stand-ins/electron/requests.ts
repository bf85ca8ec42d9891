import type { Session } from './browser'
import { isPrevented } from './events'
import { protocol } from './protocol'
import { defaultSession } from './session'
import { fromPage, policyToPage, toPage } from './setting'
import type { Frame, WebContents } from './window'

type Headers = Record<string, string[]>

interface Navigation {
  url: string
  frame: Frame | null
  isMainFrame: boolean
}

/** Plays Electron's network: its events for navigations, its filters, and the schemes that the app serves. */
export async function answerRequests(browser: Session, contents: WebContents): Promise<void> {
  browser.on('Fetch.requestPaused', async ({ requestId, request, frameId, resourceType, ...paused }) => {
    const url = fromPage(request.url) + (request.urlFragment ?? '')
    const frame = contents.frames.get(frameId) ?? null
    const isMainFrame = frame === contents.mainFrame
    const type = resourceType === 'Document' ? (isMainFrame ? 'mainFrame' : 'subFrame') : resourceType.toLowerCase()
    const fail = (errorReason: 'Aborted' | 'BlockedByClient' | 'Failed') =>
      browser.send('Fetch.failRequest', { requestId, errorReason })
    try {
      if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
        const responseHeaders: Headers = {}
        for (const { name, value } of paused.responseHeaders ?? [])
          responseHeaders[name] = [...(responseHeaders[name] ?? []), value]
        const details = { url, resourceType: type, responseHeaders }
        const answer = defaultSession.webRequest.ask<{ responseHeaders?: Headers }>('onHeadersReceived', details)
        const changed = (await answer)?.responseHeaders
        if (!changed) return void (await browser.send('Fetch.continueRequest', { requestId }))
        const { body } = await browser.send('Fetch.getResponseBody', { requestId })
        return void (await fulfil(browser, requestId, paused.responseStatusCode ?? 200, Object.entries(changed), body))
      }
      if (resourceType === 'Document' && isStopped(contents, { url, frame, isMainFrame }, paused.redirectedRequestId)) {
        return void (await fail('Aborted'))
      }
      const verdict = await defaultSession.webRequest.ask<{ cancel?: boolean }>('onBeforeRequest', {
        url,
        resourceType: type,
      })
      if (verdict?.cancel) return void (await fail('BlockedByClient'))
      const respond = protocol.handlers.get(new URL(url).protocol.slice(0, -1))
      if (!respond) return void (await browser.send('Fetch.continueRequest', { requestId }))
      const response = await respond(new Request(url, { method: request.method, headers: request.headers }))
      const headers = [...response.headers].map(([name, value]): [string, string[]] => [name, [value]])
      const body = Buffer.from(await response.arrayBuffer()).toString('base64')
      await fulfil(browser, requestId, response.status, headers, body)
    } catch {
      // Also for a page that has gone meanwhile.
      await fail('Failed').catch(() => {})
    }
  })
  const patterns = [{ urlPattern: '*' }, { resourceType: 'Document' as const, requestStage: 'Response' as const }]
  await browser.send('Fetch.enable', { patterns })
}

/** Electron asks about what the page does, never about what the app does itself. */
function isStopped(contents: WebContents, details: Navigation, redirected?: string): boolean {
  if (redirected) return isPrevented(contents, 'will-redirect', details)
  if (details.isMainFrame && contents.isSentByApp) {
    contents.isSentByApp = false
    return false
  }
  if (isPrevented(contents, 'will-frame-navigate', details)) return true
  return details.isMainFrame && isPrevented(contents, 'will-navigate', details)
}

async function fulfil(
  browser: Session,
  requestId: string,
  responseCode: number,
  headers: [name: string, values: string[]][],
  body: string,
): Promise<void> {
  const responseHeaders = headers.flatMap(([name, values]) =>
    values.map((value) => {
      if (name.toLowerCase() === 'content-security-policy') return { name, value: policyToPage(value) }
      return { name, value: name.toLowerCase() === 'location' ? toPage(value) : value }
    }),
  )
  await browser.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body })
}
