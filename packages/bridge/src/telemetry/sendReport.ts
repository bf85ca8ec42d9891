import {
  type Breadcrumb,
  defaultStackParser,
  type ErrorEvent,
  eventFiltersIntegration,
  linkedErrorsIntegration,
  makeNodeTransport,
  NodeClient,
  nodeContextIntegration,
  Scope,
} from '@sentry/node'
import { scrubBreadcrumb, scrubEvent, scrubOptions, withoutMessageFrames } from '@varlo/protocol/telemetry/scrub'

const SEND_WAIT_MS = 2000
const UNHANDLED = { type: 'onuncaughtexception', handled: false }

export interface Reporter {
  address: string
  release: string
  environment?: string
}

/** Of an error, or of an event that is already made. */
export type Report = ({ error: unknown; isCrash?: boolean } | { event: object }) & {
  memberId?: string
  tags?: Record<string, string | undefined>
  breadcrumbs?: Breadcrumb[]
}

const clients = new Map<string, NodeClient>()

/** Resolves when the scrubbed report has gone, or has had its time. */
export async function sendReport(reporter: Reporter, report: Report): Promise<void> {
  const client = clients.get(reporter.address) ?? makeClient(reporter)
  clients.set(reporter.address, client)
  const scope = new Scope()
  scope.setClient(client)
  scope.setTags(report.tags ?? {})
  if (report.memberId) scope.setUser({ id: report.memberId })
  for (const breadcrumb of report.breadcrumbs ?? []) scope.addBreadcrumb(breadcrumb)

  const { release, environment } = reporter
  if ('event' in report) scope.captureEvent({ ...report.event, type: undefined, release, environment })
  else scope.captureException(report.error, report.isCrash ? { mechanism: UNHANDLED } : {})
  await client.flush(SEND_WAIT_MS)
}

/**
 * A client of our own, with its few integrations named: the library's usual start would patch the console and the
 * network, and collect source lines and variables.
 */
function makeClient({ address, release, environment }: Reporter): NodeClient {
  const options = scrubOptions(process.env)
  const client = new NodeClient({
    dsn: address,
    release,
    environment,
    transport: makeNodeTransport,
    stackParser: defaultStackParser,
    integrations: [eventFiltersIntegration(), linkedErrorsIntegration(), nodeContextIntegration()],
    enableRuntimeChannelInjection: false,
    includeServerName: false,
    dataCollection: {
      userInfo: false,
      cookies: false,
      httpHeaders: false,
      httpBodies: [],
      urlQueryParams: false,
      stackFrameVariables: false,
      frameContextLines: 0,
    },
    beforeSend: (event): ErrorEvent => ({
      ...scrubEvent(withoutMessageFrames(event, defaultStackParser), options),
      type: undefined,
    }),
    beforeBreadcrumb: (breadcrumb) => scrubBreadcrumb(breadcrumb, options),
  })
  client.init()
  return client
}
