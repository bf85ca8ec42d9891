import type { Keep } from '@varlo/backend/lib/sharedBrowsers'
import type { Access } from '@varlo/protocol'
import { agoText } from '../../lib/words/format'
import type { BrowserConnection, SavedLogin, SharedBrowser } from './panelData'

export const ACCESS_HELP: Record<Access, string> = {
  watch: "Teammates see the page but can't click or type.",
  suggest: 'Teammates suggest URLs, and whoever is in control decides whether to open them.',
  drive: 'Teammates can ask for control.',
  open: 'Anyone can take control, one at a time.',
}

export const KEEP_LABEL: Record<Keep, string> = {
  '1d': '1 day',
  '7d': '7 days',
  '30d': '30 days',
  forever: 'Until deleted',
}

export const FORGET_FACTS =
  'Saved logins are encrypted at Hyperbeam. Forgetting blocks future browsers from loading them and overwrites them with an empty session once active browsers end.'

const STILL_STOPPING = " It's shutting down at Hyperbeam and counts toward the team's limit until it's gone."

type Ended = Pick<SharedBrowser, 'status' | 'endReason' | 'endedBy' | 'failReason' | 'idleMinutes' | 'longestMinutes'>

const END_REASON: Record<NonNullable<Ended['endReason']>, (ended: Ended) => string> = {
  ended: ({ endedBy }) => `${endedBy?.name ?? 'Someone'} ended the browser.`,
  idle: ({ idleMinutes }) => `Ended after ${idleMinutes} minutes without input.`,
  nobody_connected: () => 'Ended because everyone left.',
  longest_session: ({ longestMinutes }) => `Ended after reaching the ${hours(longestMinutes)} limit.`,
  timed_out: () => 'Ended by Hyperbeam timeout.',
  failed: ({ failReason }) => `Couldn't start browser${failReason ? `: ${failReason}` : '.'}`,
}

export function endText(ended: Ended): string | undefined {
  return ended.endReason && END_REASON[ended.endReason](ended) + (ended.status === 'stopping' ? STILL_STOPPING : '')
}

export function setKeyCommand(envVar: string): string {
  return `npx convex env set ${envVar} <key>`
}

export function hasFailed(connection: BrowserConnection | undefined): boolean {
  return ['error', 'failed', 'ended'].includes(connection?.state ?? '')
}

export function keptText({ keep, expiresAt }: Pick<SavedLogin, 'keep' | 'expiresAt'>): string {
  return `Kept until ${keep === 'forever' || !expiresAt ? 'someone forgets them' : shortDate(expiresAt)}`
}

export function loginFacts(row: SavedLogin): string {
  const use = row.lastUsedAt ? `Last used ${agoText(row.lastUsedAt)}.` : 'Not used yet.'
  return `${keptText(row)}. Saved by ${row.savedBy.name}. ${use}`
}

export function forgottenText({ forgetReason, forgottenAt, forgottenBy }: SavedLogin): string {
  const date = forgottenAt ? shortDate(forgottenAt) : ''
  return forgetReason === 'expired' ? `Expired ${date}.` : `Forgotten by ${forgottenBy?.name ?? 'someone'} on ${date}.`
}

function hours(minutes: number): string {
  return minutes % 60 === 0 ? `${minutes / 60} hour${minutes === 60 ? '' : 's'}` : `${minutes} minutes`
}

function shortDate(time: number): string {
  return new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
}
