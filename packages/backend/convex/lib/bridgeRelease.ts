export interface BridgeRelease {
  url: string
  sha256: string
  version: string | null
}

/** What may go into a command as it is: none of these characters means anything to sh, fish or PowerShell. */
export const PLAIN = /^[A-Za-z0-9._~:/-]+$/

/** `schemes` are given with their colon. */
export function plainUrl(url: string, schemes: readonly string[]): string | null {
  if (!PLAIN.test(url) || !URL.canParse(url)) return null
  return schemes.includes(new URL(url).protocol) ? url : null
}

/** A release goes into an install command that people paste into a shell. */
export function usableRelease(release: BridgeRelease): BridgeRelease | null {
  const hasUsableVersion = release.version === null || /^\d+\.\d+\.\d+$/.test(release.version)
  return plainUrl(release.url, ['https:']) && /^[0-9a-f]{64}$/.test(release.sha256) && hasUsableVersion ? release : null
}
