const LOOK_EVERY_MS = 500
const MAX_SILENCE_MS = 3_000

interface Traffic {
  received: number
  sentChecks: number
}

/**
 * Tells when nothing comes from the call server any more, and when something does again. The call library finds out by
 * itself, but only after a quarter of a minute.
 */
export function watchSilence(
  readStats: () => Promise<RTCStatsReport | undefined> | undefined,
  onChange: (isSilent: boolean) => void,
): () => void {
  let heard: (Traffic & { at: number }) | undefined
  let isSilent = false
  const timer = setInterval(async () => {
    const traffic = trafficIn(await readStats()?.catch(() => undefined))
    const now = performance.now()
    if (traffic && traffic.received !== heard?.received) heard = { ...traffic, at: now }
    // Where nobody speaks, nothing comes but the answers to the own checks.
    const isUnanswered = heard !== undefined && (traffic?.sentChecks ?? 0) > heard.sentChecks
    const wasSilent = isSilent
    isSilent = heard !== undefined && now - heard.at >= MAX_SILENCE_MS && (isSilent || isUnanswered)
    if (isSilent !== wasSilent) onChange(isSilent)
  }, LOOK_EVERY_MS)
  return () => clearInterval(timer)
}

function trafficIn(stats: RTCStatsReport | undefined): Traffic | undefined {
  const all = [...(stats?.values() ?? [])]
  const pairId = all.find(({ type }) => type === 'transport')?.selectedCandidatePairId
  const pair = all.find(({ id }) => id === pairId)
  if (!pair) return undefined
  const { packetsReceived = 0, responsesReceived = 0, requestsReceived = 0 } = pair
  const { requestsSent = 0, consentRequestsSent = 0 } = pair
  return {
    received: packetsReceived + responsesReceived + requestsReceived,
    sentChecks: requestsSent + consentRequestsSent,
  }
}
