import { v } from 'convex/values'
import { teamQuery } from './model/call'

// No GitHub account can be connected to a room. These answer accordingly, and repositories are typed by hand.

interface SyncedRepo {
  fullName: string
  private: boolean
  archived: boolean
}

export const accounts = teamQuery({
  scope: 'zozu.read',
  description: "The GitHub accounts that are connected to the team. This room can't connect any.",
  args: {},
  handler: (): { accounts: { login: string }[]; configured: boolean } => ({ accounts: [], configured: false }),
})

export const repos = teamQuery({
  scope: 'zozu.read',
  description: 'Search the repositories of the connected GitHub accounts.',
  args: { search: v.string(), limit: v.optional(v.number()) },
  handler: (): (SyncedRepo & { repo: string; githubId: number })[] => [],
})

export const repoStatus = teamQuery({
  scope: 'zozu.read',
  description: 'For each repository, the connected GitHub account that gives it, if any.',
  args: { repos: v.array(v.string()) },
  handler: (_ctx, { repos }): { repo: string; synced?: SyncedRepo & { account: string } }[] =>
    repos.map((repo) => ({ repo })),
})
