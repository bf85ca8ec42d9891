import type { App } from '../app'
import { parseIdentity } from '../reports/analytics'

/** Updates, open at login and the choice of sharing usage data. */
export function upkeepRequests({ updates, loginItem, analytics }: App) {
  return {
    updateState: () => updates.current(),
    checkForUpdates: () => updates.check(),
    restartToUpdate: () => updates.restart(true),
    setInCall(inCall: unknown) {
      if (typeof inCall === 'boolean') updates.setInCall(inCall)
    },
    openAtLogin: () => loginItem.state(),
    setOpenAtLogin: (on: unknown) => (typeof on === 'boolean' ? loginItem.set(on) : null),
    analyticsState: () => analytics.state(),
    setAnalyticsEnabled(enabled: unknown) {
      if (typeof enabled === 'boolean') analytics.setEnabled(enabled)
    },
    analyticsIdentify(identity: unknown, deviceId: unknown) {
      analytics.identify(parseIdentity(identity), typeof deviceId === 'string' ? deviceId : undefined)
    },
  }
}
