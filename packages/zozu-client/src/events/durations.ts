const UNIT_MS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }

/** Such as "30s" or "1.5m"; a bare number counts milliseconds. */
export function parseDurationMs(text: string): number | undefined {
  const [, amount, unit = 'ms'] = /^(\d+(?:\.\d+)?)(ms|s|m|h)?$/.exec(text.trim().toLowerCase()) ?? []
  return amount === undefined ? undefined : Math.round(Number(amount) * (UNIT_MS[unit] ?? 1))
}
