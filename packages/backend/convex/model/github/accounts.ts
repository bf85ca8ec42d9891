import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { byName } from '../../lib/nameOrder'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { accountableId } from '../members/memberRefs'
import { getMember, isAdmin } from '../members/members'
import { isConfigured, webAddress } from './client'
import { dropRepos } from './repos'
import type { Installation } from './tables'

export const MAX_ACCOUNTS = 200
const SYNC_STALE_MS = 10 * MINUTE_MS

type Account = Doc<'githubAccounts'>
type Member = Doc<'members'>

export async function showAccounts(ctx: QueryCtx, viewer: Member) {
  const viewerIsAdmin = await isAdmin(ctx, viewer)
  const accounts = (await accountsOf(ctx, viewer.teamId)).sort((a, b) => byName(a.login, b.login))
  const shown = accounts.map(async (account) => {
    const { _id, _creationTime, teamId, installationId, ...fields } = account
    const place = account.type === 'Organization' ? `/organizations/${account.login}` : ''
    return {
      ...fields,
      ...rightsTo(account, viewer, viewerIsAdmin),
      accountId: _id,
      connectedBy: (await getMember(ctx, account.connectedById)).name,
      settingsUrl: webAddress(`${place}/settings/installations/${installationId}`),
    }
  })
  const canConnect = viewer.kind === 'person'
  return {
    accounts: await Promise.all(shown),
    configured: isConfigured(),
    canConnect,
    canConnectOrganizations: canConnect && viewerIsAdmin,
  }
}

export async function requireAccount(
  ctx: QueryCtx,
  caller: Member,
  accountId: Id<'githubAccounts'>,
  right: 'canSync' | 'canDisconnect',
): Promise<Account> {
  const account = await ctx.db.get(accountId)
  if (account?.teamId !== caller.teamId) return refuseNotFound()
  if (rightsTo(account, caller, await isAdmin(ctx, caller))[right]) return account
  const { name } = await getMember(ctx, account.connectedById)
  const who = account.type === 'Organization' ? 'admins' : right === 'canSync' ? name : `${name} and admins`
  return refuse('forbidden', `Only ${who} can ${right === 'canSync' ? 'sync' : 'disconnect'} ${account.login}.`)
}

/** One that is connected already stays whose it is. */
export async function addAccount(ctx: MutationCtx, by: Member, installation: Installation): Promise<void> {
  const accounts = await accountsOf(ctx, by.teamId)
  if (accounts.some(({ installationId }) => installationId === installation.installationId)) return
  // Installed anew, an account has another installation.
  for (const old of accounts) if (old.login === installation.login) await removeAccount(ctx, old._id)
  const fields = { ...installation, teamId: by.teamId, connectedById: by._id, repoCount: 0, syncState: 'idle' } as const
  await beginSync(ctx, { ...fields, _id: await ctx.db.insert('githubAccounts', fields) })
}

export async function removeAccount(ctx: MutationCtx, accountId: Id<'githubAccounts'>): Promise<void> {
  await ctx.db.delete(accountId)
  await dropRepos(ctx, accountId, Number.MAX_SAFE_INTEGER)
}

export function isSyncing({ syncState, syncStaleAt = 0 }: Account): boolean {
  return syncState === 'syncing' && Date.now() < syncStaleAt
}

export async function beginSync(ctx: MutationCtx, account: Pick<Account, '_id' | 'installationId' | 'syncStaleAt'>) {
  const { _id: accountId, installationId, syncStaleAt = 0 } = account
  const sync = Math.max(Date.now() + SYNC_STALE_MS, syncStaleAt + 1)
  await ctx.db.patch(accountId, { syncState: 'syncing', syncStaleAt: sync })
  await ctx.scheduler.runAfter(0, internal.github.readRepos, { accountId, installationId, sync })
}

/** Nothing for a sync that a later one has replaced, or whose account is gone. */
export async function syncedBy(ctx: QueryCtx, { accountId, sync }: { accountId: Id<'githubAccounts'>; sync: number }) {
  const account = await ctx.db.get(accountId)
  return account?.syncStaleAt === sync ? account : undefined
}

export function accountsOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Account[]> {
  return ctx.db
    .query('githubAccounts')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .take(MAX_ACCOUNTS)
}

function rightsTo(account: Account, member: Member, memberIsAdmin: boolean) {
  const mine = account.type === 'User' && account.connectedById === accountableId(member)
  const manages = mine || (account.type === 'Organization' && memberIsAdmin)
  return { mine, canSync: manages, canChangeRepos: manages, canDisconnect: mine || memberIsAdmin }
}
