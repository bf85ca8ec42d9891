/*
 * Sets up the error library so that its reports leave through the main process instead of the
 * network. An event first passes `beforeSend`, which names blob frames and scrubs it, and then
 * reaches the transport, which hands it to `desktop`. Log lines become breadcrumbs on the way, so
 * a report also tells what happened before it.
 */
import {
  addBreadcrumb,
  breadcrumbsIntegration,
  captureException,
  defaultStackParser,
  type ErrorEvent,
  init,
  setUser,
} from '@sentry/browser'
import { scrubBreadcrumb, scrubEvent, withoutMessageFrames } from '@varlo/protocol/telemetry/scrub'
import { breadcrumbOf } from '../../../shared/logRules'
import { desktop } from '../app/desktop'
import { nameBlobFrames } from './blobScripts'
import { followLog, format } from './log'

// The library stays off without an address. Only the main process has the real one.
const NO_ADDRESS = 'https://window@reports.invalid/0'
const LEFT_OUT = ['Breadcrumbs', 'Console', 'BrowserSession']

export type ReportLibrary = ReturnType<typeof startReports>

export function startReports() {
  init({
    dsn: NO_ADDRESS,
    transport: () => ({
      async send([, items]) {
        // An envelope may carry other kinds of items, which are dropped here.
        for (const [{ type }, event] of items) if (type === 'event') desktop.errorReport?.(event)
        return {}
      },
      flush: async () => true,
    }),
    sendClientReports: false,
    integrations: (defaults) => [
      ...defaults.filter(({ name }) => !LEFT_OUT.includes(name)),
      // The breadcrumb of a click or a key may quote its element.
      breadcrumbsIntegration({ dom: false }),
    ],
    beforeSend(event): ErrorEvent {
      const named = nameBlobFrames(withoutMessageFrames(event, defaultStackParser))
      return { ...scrubEvent(named, { messagesLater: true }), type: undefined }
    },
    beforeBreadcrumb: (breadcrumb) => scrubBreadcrumb(breadcrumb),
  })
  // Stands after `init`, as breadcrumbs need a client. Lines from before the library loaded come
  // first and keep their own time through `line.at`.
  followLog((line) => {
    const breadcrumb = breadcrumbOf(line.level, `[${line.scope}] ${format(line)}`, line.at)
    if (breadcrumb) addBreadcrumb(breadcrumb)
  })
  return { captureException, setUser }
}
