import type { GitHubAccount, OfferedAccount } from '../../../lib/room/records'
import { agoText, MINUTE } from '../../../lib/words/format'

const AVATAR_HOST = 'https://avatars.githubusercontent.com/'
const INLINE_SVG = 'data:image/svg+xml,'

export const REFUSED: Record<NonNullable<OfferedAccount['refusal']>, string> = {
  owner: 'Owners only',
  admin: 'Team admins only',
  self: 'Not your account',
  limit: 'Not checked',
}

export function yoursHint(connected: boolean): string {
  const leaving = 'Disconnected automatically if you leave the team. Uninstall the App on GitHub to revoke access.'
  return connected ? `Admins can also disconnect it. ${leaving}` : leaving
}

export function expiresText(expiresAt: number, now: number): string {
  const minutes = Math.ceil((expiresAt - now) / MINUTE)
  return minutes <= 1 ? 'Expires in under a minute' : `Expires in ${minutes} minutes`
}

export function selectionWords({ repositorySelection }: { repositorySelection: string }): string {
  return repositorySelection === 'all' ? 'All repos' : 'Selected repos'
}

export function syncStalled({ syncState, syncStaleAt }: GitHubAccount, now: number): boolean {
  return syncState === 'syncing' && syncStaleAt !== undefined && now >= syncStaleAt
}

export function detailLine(account: GitHubAccount, me: string, now: number): string {
  const by = !account.mine && `connected by ${account.connectedById === me ? 'you' : account.connectedBy}`
  return [`${selectionWords(account)} (${account.repoCount})`, syncStatus(account, now), by].filter(Boolean).join(', ')
}

export function errorLine(account: GitHubAccount, now: number): string | undefined {
  if (account.suspended) return 'Suspended on GitHub.'
  if (syncStalled(account, now)) return account.canSync ? 'Sync stalled. Click Sync now to retry.' : 'Sync stalled.'
  return account.syncState === 'failed' ? `Last sync failed: ${account.syncError ?? 'unknown error'}` : undefined
}

export function staysOnGitHub({ mine, type, login, connectedBy }: GitHubAccount): string {
  if (mine) return 'Uninstall the App on GitHub to remove it from your account.'
  return `${type === 'Organization' ? 'An owner' : connectedBy} must uninstall the App on GitHub to remove it from ${login}.`
}

/** What removing a member does to the accounts that they connected. */
export function leavingSentence(accounts: GitHubAccount[], memberId: string): string {
  const logins = accounts.filter((one) => one.type === 'User' && one.connectedById === memberId).map((one) => one.login)
  if (logins.length === 0) return ''
  const [noun, whose] = logins.length === 1 ? ['account', 'its'] : ['accounts', 'their']
  return ` Disconnects their GitHub ${noun} ${logins.join(', ')} and removes ${whose} repos from pickers. Uninstall the App on GitHub to revoke GitHub access.`
}

/** Sharp on dense screens: twice the size from GitHub, and no blurred edges on a picture of squares. */
export function avatarAddress(url: string, size: number): string {
  if (url.startsWith(AVATAR_HOST)) {
    const sized = new URL(url)
    sized.searchParams.set('s', String(2 * size))
    return sized.href
  }
  if (!url.startsWith(INLINE_SVG)) return url
  try {
    const svg = decodeURIComponent(url.slice(INLINE_SVG.length))
    if (!svg.includes('<rect') || /<(path|circle|ellipse|polygon|polyline)\b/.test(svg)) return url
    return INLINE_SVG + encodeURIComponent(svg.replace('<svg ', '<svg shape-rendering="crispEdges" '))
  } catch {
    return url
  }
}

function syncStatus(account: GitHubAccount, now: number): string | undefined {
  const { suspended, syncState, lastSyncedAt } = account
  const synced = lastSyncedAt === undefined ? undefined : `synced ${agoText(lastSyncedAt, now)}`
  if (suspended) return undefined
  if (syncState === 'syncing' && !syncStalled(account, now)) return 'syncing now'
  if (syncState === 'failed') return synced ? `sync failed, last ${synced}` : 'sync failed'
  return synced ?? 'not synced yet'
}
