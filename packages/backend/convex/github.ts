import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction, internalMutation, internalQuery } from './_generated/server'
import { SEEN_OF_PULL_REQUESTS } from './lib/pullRequestWords'
import { refuse, requireLimit, teamMutation, teamQuery } from './model/functions'
import { beginSync, isSyncing, removeAccount, requireAccount, showAccounts, syncedBy } from './model/github/accounts'
import { failureText, isConfigured, isMissing } from './model/github/client'
import {
  beginCheck,
  findOwnConnect,
  finishCheck,
  keepReturn,
  showConnects,
  startConnect,
  takeCode,
  takeState,
  vChecked,
  vReturn,
} from './model/github/connects'
import { readInstallation, readOffer, repoPages } from './model/github/installations'
import { dropRepos, findSynced, keepRepos, searchRepos } from './model/github/repos'
import { vInstallation, vRepo } from './model/github/tables'
import { unseal } from './model/secrets'

const USUAL_FOUND = 8
const MAX_FOUND = 50
const MAX_ASKED = 100
const SYNCED_AT_ONCE = 100

const accountId = v.id('githubAccounts')
const connectId = v.id('githubConnects')
const installationId = v.number()
const ofSync = { accountId, sync: v.number() }

export const accounts = teamQuery({
  scope: 'zozu.read',
  description: 'The GitHub accounts that are connected to the team, and what you may do with each.',
  args: {},
  handler: (ctx) => showAccounts(ctx, ctx.caller),
})

export const connect = teamMutation({
  scope: 'team.admin',
  only: 'people',
  description:
    "Begin to connect a GitHub account. Open the answer's address, pass the code it ends with to github.enterCode, then confirm an account of github.connects.",
  args: {},
  handler: (ctx) => startConnect(ctx, ctx.caller),
})

export const connects = teamQuery({
  scope: 'zozu.read',
  only: 'people',
  description: 'Your connects that have come back from GitHub, with the accounts that each offers.',
  args: {},
  handler: (ctx) => showConnects(ctx, ctx.caller),
})

export const enterCode = teamMutation({
  scope: 'team.admin',
  only: 'people',
  description: 'Enter the code that your browser showed after GitHub. Until then your connect offers no account.',
  args: { connectId, code: v.string() },
  handler: (ctx, args) => takeCode(ctx, ctx.caller, args.connectId, args.code),
})

export const confirmConnect = teamMutation({
  scope: 'team.admin',
  only: 'people',
  description: `Connect one of the accounts that your connect offers. The whole team will see its repositories' names, and ${SEEN_OF_PULL_REQUESTS}.`,
  args: { connectId, installationId },
  handler: (ctx, args) => beginCheck(ctx, ctx.caller, args.connectId, args.installationId),
})

export const endConnect = teamMutation({
  scope: 'team.admin',
  only: 'people',
  description: 'End one of your connects.',
  args: { connectId },
  handler: async (ctx, args) => {
    if (await findOwnConnect(ctx, ctx.caller, args.connectId)) await ctx.db.delete(args.connectId)
  },
})

export const sync = teamMutation({
  scope: 'team.admin',
  description: "Read a connected account's repositories from GitHub again.",
  args: { accountId },
  handler: async (ctx, args) => {
    const account = await requireAccount(ctx, ctx.caller, args.accountId, 'canSync')
    if (account.suspended) refuse('conflict', `${account.login} is suspended on GitHub.`)
    if (isSyncing(account)) refuse('conflict', `${account.login} is syncing already.`)
    await beginSync(ctx, account)
  },
})

export const disconnect = teamMutation({
  scope: 'team.admin',
  description: "Take a GitHub account's repositories out of the pickers. The App stays installed at GitHub.",
  args: { accountId },
  handler: async (ctx, args) => {
    await requireAccount(ctx, ctx.caller, args.accountId, 'canDisconnect')
    await removeAccount(ctx, args.accountId)
  },
})

export const repos = teamQuery({
  scope: 'zozu.read',
  description: 'Search the repositories of the connected GitHub accounts.',
  args: { search: v.string(), limit: v.optional(v.number()) },
  help: { search: 'A part of the full name; may be empty.', limit: `1 to ${MAX_FOUND}; ${USUAL_FOUND} when left out.` },
  handler: (ctx, { search, limit = USUAL_FOUND }) =>
    searchRepos(ctx, ctx.caller.teamId, search, requireLimit(limit, MAX_FOUND)),
})

export const repoStatus = teamQuery({
  scope: 'zozu.read',
  description: 'For each repository, the connected GitHub account that gives it, if any.',
  args: { repos: v.array(v.string()) },
  handler: (ctx, { repos }) => {
    if (repos.length < 1 || repos.length > MAX_ASKED) refuse('invalid', `Pass 1 to ${MAX_ASKED} repos.`)
    return Promise.all(
      repos.map(async (repo) => {
        const found = await findSynced(ctx, ctx.caller.teamId, repo)
        return { repo, synced: found && { ...found.facts, account: found.account.login } }
      }),
    )
  },
})

export const takeReturn = internalMutation({
  args: { state: v.string() },
  handler: (ctx, { state }) => takeState(ctx, state),
})

export const offerAccounts = internalMutation({
  args: { connectId, returned: vReturn },
  handler: async (ctx, { connectId, returned }): Promise<void> => {
    const connect = await ctx.db.get(connectId)
    if (connect) await keepReturn(ctx, connect, returned)
  },
})

export const checkAccount = internalAction({
  args: { connectId, checkStaleAt: v.number(), installationId, userToken: v.string() },
  handler: async (ctx, { userToken, installationId, ...check }): Promise<void> => {
    const checked = await readOffer(unseal(userToken), installationId).then(
      (offer) => ({ offer }),
      (error) => ({ refused: failureText(error) }),
    )
    await ctx.runMutation(internal.github.keepCheck, { ...check, checked })
  },
})

export const keepCheck = internalMutation({
  args: { connectId, checkStaleAt: v.number(), checked: vChecked },
  handler: async (ctx, { connectId, checkStaleAt, checked }): Promise<void> => {
    const connect = await ctx.db.get(connectId)
    if (connect?.checkStaleAt === checkStaleAt) await finishCheck(ctx, connect, checked)
  },
})

export const forgetConnect = internalMutation({
  args: { connectId },
  handler: async (ctx, { connectId }): Promise<void> => {
    if (await ctx.db.get(connectId)) await ctx.db.delete(connectId)
  },
})

/** There is no webhook, so this also finds the installations that were removed, suspended or resumed. */
export const syncAll = internalMutation({
  args: { cursor: v.union(v.null(), v.string()) },
  handler: async (ctx, { cursor }): Promise<void> => {
    if (!isConfigured()) return
    const { page, isDone, continueCursor } = await ctx.db
      .query('githubAccounts')
      .paginate({ cursor, numItems: SYNCED_AT_ONCE })
    for (const account of page) if (!isSyncing(account)) await beginSync(ctx, account)
    if (!isDone) await ctx.scheduler.runAfter(0, internal.github.syncAll, { cursor: continueCursor })
  },
})

export const readRepos = internalAction({
  args: { ...ofSync, installationId },
  handler: async (ctx, { installationId, ...which }): Promise<void> => {
    try {
      const installation = await readInstallation(installationId).catch((error) =>
        isMissing(error) ? undefined : Promise.reject(error),
      )
      let repoCount = 0
      for await (const repos of installation && !installation.suspended ? repoPages(installationId) : []) {
        await ctx.runMutation(internal.github.keepPage, { ...which, repos })
        repoCount += repos.length
      }
      await ctx.runMutation(internal.github.finishSync, { ...which, installation, repoCount })
    } catch (error) {
      await ctx.runMutation(internal.github.failSync, { ...which, syncError: failureText(error) })
    }
  },
})

export const keepPage = internalMutation({
  args: { ...ofSync, repos: v.array(vRepo) },
  handler: async (ctx, args): Promise<void> => {
    const account = await syncedBy(ctx, args)
    if (account) await keepRepos(ctx, account, args.sync, args.repos)
  },
})

/** Without `installation`, the App was uninstalled at GitHub. */
export const finishSync = internalMutation({
  args: { ...ofSync, installation: v.optional(vInstallation), repoCount: v.number() },
  handler: async (ctx, { accountId, sync, installation, repoCount }): Promise<void> => {
    if (!(await syncedBy(ctx, { accountId, sync }))) return
    if (!installation) return removeAccount(ctx, accountId)
    const done = { syncState: 'idle', syncError: undefined, lastSyncedAt: Date.now() } as const
    await ctx.db.patch(accountId, { ...installation, ...done, repoCount })
    await dropRepos(ctx, accountId, sync)
  },
})

export const failSync = internalMutation({
  args: { ...ofSync, syncError: v.string() },
  handler: async (ctx, { syncError, ...which }): Promise<void> => {
    if (await syncedBy(ctx, which)) await ctx.db.patch(which.accountId, { syncState: 'failed', syncError })
  },
})

export const dropMore = internalMutation({
  args: ofSync,
  handler: (ctx, { accountId, sync }): Promise<void> => dropRepos(ctx, accountId, sync),
})

export const installationFor = internalQuery({
  args: { pullRequestId: v.id('taskPullRequests') },
  handler: async (ctx, { pullRequestId }): Promise<number | null> => {
    const pullRequest = await ctx.db.get(pullRequestId)
    const found = pullRequest && (await findSynced(ctx, pullRequest.teamId, pullRequest.repo))
    return found?.account.installationId ?? null
  },
})
