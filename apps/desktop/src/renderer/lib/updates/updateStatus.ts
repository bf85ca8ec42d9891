import { SITE_ORIGIN } from '../../../shared/buildSettings'
import type { OffReason, UpdateState } from '../../../shared/updateSpec'
import { agoText } from '../words/format'

const DOWNLOADS = SITE_ORIGIN ? ` Get new versions at ${SITE_ORIGIN}/download.` : ''

const OFF_WORDS: Partial<Record<OffReason, string>> = {
  development: "Development builds don't auto-update.",
  'linux-package': `This install doesn't update itself.${DOWNLOADS}`,
  'turned-off': 'Updates are disabled (VARLO_NO_UPDATES).',
}

const FAILURE_WORDS = {
  signature: 'Update blocked: not signed by Dalvi Orrent.',
  channel: 'Update skipped: wrong release channel.',
}

export function updateStatus(state: UpdateState | undefined, now: number): string {
  if (!state) return "Updates aren't available in this build."
  const { phase, off, checkedAt, next, percent, failure } = state
  const checked = checkedAt === undefined ? '' : ` Checked ${agoText(checkedAt, now)}.`
  switch (phase) {
    case 'off':
      return (off && OFF_WORDS[off]) ?? "Updates aren't available for this build."
    case 'idle':
      return checked ? `Up to date.${checked}` : 'Not checked yet.'
    case 'checking':
      return 'Checking for updates.'
    case 'downloading':
      return `Downloading ${next}${percent ? ` (${percent}%)` : ''}.`
    case 'preparing':
      return `Verifying ${next}.`
    case 'ready':
      return `${next ?? 'An update'} is ready.`
    case 'failed':
      return (failure ? FAILURE_WORDS[failure] : 'Update failed. Try again.') + checked
  }
}
