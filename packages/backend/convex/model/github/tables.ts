import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'

const text = v.string()
const optionalText = v.optional(text)
const time = v.optional(v.number())

/** The App, installed on one account at GitHub. */
export const vInstallation = v.object({
  installationId: v.number(),
  login: text,
  type: v.union(v.literal('User'), v.literal('Organization')),
  avatarUrl: text,
  repositorySelection: text,
  suspended: v.boolean(),
})

export const vOffer = v.object({
  ...vInstallation.fields,
  /** The installation that this connect made. */
  claimed: v.boolean(),
  /** Why it can't be connected. */
  refusal: v.optional(v.union(v.literal('owner'), v.literal('admin'), v.literal('self'), v.literal('limit'))),
  /** Why the last try failed. */
  refused: optionalText,
})

export const vRepo = v.object({ fullName: text, private: v.boolean(), archived: v.boolean(), githubId: v.number() })

export type Installation = Infer<typeof vInstallation>
export type Offer = Infer<typeof vOffer>
export type Repo = Infer<typeof vRepo>

export const githubTables = {
  githubAccounts: defineTable({
    ...vInstallation.fields,
    teamId: v.id('teams'),
    connectedById: v.id('members'),
    repoCount: v.number(),
    syncState: v.union(v.literal('idle'), v.literal('syncing'), v.literal('failed')),
    /** Also names the sync that is under way. */
    syncStaleAt: time,
    syncError: optionalText,
    lastSyncedAt: time,
  }).index('by_team', ['teamId', 'installationId']),

  githubRepos: defineTable({
    ...vRepo.fields,
    teamId: v.id('teams'),
    accountId: v.id('githubAccounts'),
    repo: text,
    repoKey: text,
    /** The last sync that saw it. */
    sync: v.number(),
  })
    .index('by_team_repoKey', ['teamId', 'repoKey'])
    .index('by_account_githubId', ['accountId', 'githubId'])
    .index('by_account_sync', ['accountId', 'sync']),

  githubConnects: defineTable({
    teamId: v.id('teams'),
    memberId: v.id('members'),
    /** Gone once GitHub has sent someone back with it. */
    stateHash: optionalText,
    /** Of the code that was shown to whoever came back. Gone once the member has entered it. */
    codeHash: optionalText,
    expiresAt: v.number(),
    status: v.union(
      v.literal('started'),
      v.literal('choosing'),
      v.literal('checking'),
      v.literal('connected'),
      v.literal('cancelled'),
    ),
    githubLogin: optionalText,
    connectedLogin: optionalText,
    cancelled: optionalText,
    checkStaleAt: time,
    checkedId: v.optional(v.number()),
    accounts: v.array(vOffer),
    /** Sealed. */
    userToken: optionalText,
  })
    .index('by_member', ['memberId'])
    .index('by_stateHash', ['stateHash']),
}
