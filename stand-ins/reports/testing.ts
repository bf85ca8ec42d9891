import { createServer } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import { listenOnLoopback } from '../shared/loopback'

const PROJECT_SETTINGS = { sessionRecording: { endpoint: '/s/' }, supportedCompression: ['gzip-js'] }

export interface UsageEvent {
  event: string
  distinct_id?: string
  properties: Record<string, unknown>
}

export interface ErrorReport {
  message?: string
  release: string
  environment: string
  user?: { id: string }
  tags: Record<string, string>
  breadcrumbs?: { message?: string }[]
  exception?: { values: { type: string; value: string }[] }
}

export type Collector = Awaited<ReturnType<typeof startCollector>>

/** The services for error reports and for usage data, in one server that keeps whatever arrives. */
export async function startCollector() {
  /** Every request's address, headers and body, with all in it unpacked. */
  const arrived: string[] = []
  const reports: ErrorReport[] = []
  const events: UsageEvent[] = []

  const server = createServer(async (request, response) => {
    const { url = '', headers } = request
    const parts = partsOf(await buffer(request).catch(() => Buffer.alloc(0)))
    arrived.push(JSON.stringify([url, headers, parts]))
    if (!url.includes('/envelope/')) events.push(...parts.flatMap((part) => part.batch ?? part))
    else if (parts[1]?.type === 'event') reports.push(parts[2])
    response.writeHead(200, {
      'content-type': 'application/json',
      'access-control-allow-origin': headers.origin ?? '*',
      'access-control-allow-headers': headers['access-control-request-headers'] ?? '',
      'access-control-allow-credentials': 'true',
    })
    response.end(JSON.stringify(url.includes('/config') ? PROJECT_SETTINGS : { results: {} }))
  })
  const port = await listenOnLoopback(server)
  const host = `127.0.0.1:${port}`

  return {
    buildSettings: {
      VARLO_BUILD_SENTRY_DSN: `http://public@${host}/7`,
      VARLO_BUILD_POSTHOG_KEY: 'phc_test',
      VARLO_BUILD_POSTHOG_HOST: `http://${host}`,
    },
    arrived,
    reports,
    events,
    forget() {
      for (const list of [arrived, reports, events]) list.length = 0
    },
    stop: () => server.close().closeAllConnections(),
  }
}

/** A body is lines of JSON, packed or not; a beacon's is a form with the same in base64. */
function partsOf(body: Buffer) {
  const text = unpacked(body).toString()
  const fromForm = text.startsWith('data=') && Buffer.from(decodeURIComponent(text.slice(5)), 'base64').toString()
  const lines = (fromForm || text).split('\n').filter(Boolean)
  return lines.map((line) => JSON.parse(line, (_name, value) => unpackedFrames(value)))
}

/** A recording packs its large frames once more, into texts. */
function unpackedFrames(value: unknown): unknown {
  if (typeof value !== 'string' || !value.startsWith('\x1f\x8b')) return value
  return JSON.parse(unpacked(Buffer.from(value, 'latin1')).toString())
}

function unpacked(bytes: Buffer): Buffer {
  return bytes[0] === 0x1f && bytes[1] === 0x8b ? gunzipSync(bytes) : bytes
}
