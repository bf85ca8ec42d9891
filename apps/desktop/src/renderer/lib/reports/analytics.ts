// The places where the window would record usage. No build carries a key for that, so nothing is kept or sent.

/** The class of an element that stays out of recordings, with all that it holds. */
export const NO_CAPTURE = 'ph-no-capture'

type UsageProperties = Record<string, string | number | boolean | undefined>

export interface AnalyticsIdentity {
  memberId: string
  teamId: string
}

/** Properties are ids, words from a fixed list, counts and booleans: never content. */
export function track(_event: string, _properties?: UsageProperties, _options?: { beforeReload?: boolean }): void {}

/** This computer's choice of sharing usage. Without a key there is none to make. */
export function useUsageData(): { on: boolean; setOn(on: boolean): void; available: boolean } {
  return { on: true, setOn() {}, available: false }
}

export const analytics = {
  identify(_identity: AnalyticsIdentity): void {},
  reset(): void {},
}
