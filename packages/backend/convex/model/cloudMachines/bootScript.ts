import type { MachineLimits } from '@varlo/protocol'
import { installLine, UNIX_PREFIX } from '../../lib/bridgeInstall'
import type { BridgeRelease } from '../../lib/bridgeRelease'
import { DAY_MS } from '../../lib/durations'

export const BOOT_LOG = '~/.varlo-zozu/boot.log'

/** Nobody sits at a cloud machine to raise its own limits, so they leave everything to the room's settings. */
export const CLOUD_LIMITS: MachineLimits = { mostOpenAccess: 'open', slots: 16, longestProfileMs: 30 * DAY_MS }

/**
 * Runs at every start, and does only what the disk doesn't show as done. The room's address and a pairing code come in
 * the environment, which the bridge's terminals must not inherit.
 */
export function bootScript({ url, sha256 }: BridgeRelease): string {
  const { mostOpenAccess, slots, longestProfileMs } = CLOUD_LIMITS
  return `set -e
mkdir -p -m 700 ~/.varlo-zozu
cd ~/.varlo-zozu
exec >>${BOOT_LOG} 2>&1
export PATH="${UNIX_PREFIX}/bin:$PATH"
if [ "$(cat installed 2>/dev/null)" != ${sha256} ]; then
  ${installLine('linux', url, sha256)} || exit 1
  echo ${sha256} >installed
fi
if [ ! -f paired ]; then
  varlo-bridge pair "$BOOT_CODE" --url "$BOOT_ROOM"
  varlo-bridge limits --most-open-access ${mostOpenAccess} --slots ${slots} --longest-profile-ms ${longestProfileMs}
  touch paired
fi
unset BOOT_CODE BOOT_ROOM
cd
exec varlo-bridge run
`
}
