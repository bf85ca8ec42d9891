import { type BridgeRelease, usableRelease } from '../../lib/bridgeRelease'

/** The bridge that computers without the app install, cloud machines included. */
export function publishedRelease(): BridgeRelease | null {
  return usableRelease({
    url: process.env.VARLO_BRIDGE_TARBALL_URL ?? '',
    sha256: process.env.VARLO_BRIDGE_TARBALL_SHA256 ?? '',
    version: process.env.VARLO_BRIDGE_TARBALL_VERSION || null,
  })
}
