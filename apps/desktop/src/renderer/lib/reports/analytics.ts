import { useSyncExternalStore } from 'react'
import type { EventName, EventProperties } from '../../../shared/analyticsSpec'
import { POSTHOG_KEY } from '../../../shared/buildSettings'
import { desktop } from '../app/desktop'
import { AnalyticsClient, type TrackOptions } from './analyticsClient'
import { whenIdle } from './whenIdle'

export { NO_CAPTURE } from './recordingMasks'

const loadLibrary = async () => (await whenIdle().then(() => import('./usageLibrary'))).startLibrary

/** In a build without a key, and outside the app, nothing that is asked of it has any effect. */
export const analytics = new AnalyticsClient(desktop, POSTHOG_KEY ? loadLibrary : undefined)

/** Records an event of the table in `shared/analyticsSpec.ts`, once what it names has succeeded. */
export function track<Name extends EventName>(name: Name, properties?: EventProperties<Name>, options?: TrackOptions) {
  analytics.track(name, properties, options)
}

/** This computer's choice of sharing usage. */
export function useUsageData(): { on: boolean; setOn(on: boolean): void; available: boolean } {
  const on = useSyncExternalStore(analytics.enabled.subscribe, analytics.enabled.read)
  return { on, setOn: (next) => void analytics.setEnabled(next), available: analytics.available }
}
