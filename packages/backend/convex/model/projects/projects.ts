import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { byName } from '../../lib/nameOrder'
import { looksLikeRepo, MAX_REPO_LENGTH, normalizeRepo, repoKey } from '../../lib/repos'
import { MAX_TEAM_CHANNELS, refuseNotFound } from '../channels/access'
import { makeChannel } from '../channels/making'
import { requireName } from '../functions/checks'
import { refuse } from '../functions/refuse'

const MAX_REPOS = 500

export interface Project {
  projectId: Id<'projects'>
  name: string
  channelId: Id<'channels'>
  /** The first is what a new run is offered. */
  repos: string[]
}

export async function addProject(ctx: MutationCtx, maker: Doc<'members'>, args: { name: string; repos: string[] }) {
  const name = requireName(args.name, 'Give the project a name.')
  const repos = requireRepos(args.repos)
  const { teamId, _id: createdBy } = maker
  const channelId = await makeChannel(ctx, teamId, name, createdBy)
  const projectId = await ctx.db.insert('projects', {
    teamId,
    name,
    channelId,
    repos,
    createdBy,
    createdAt: Date.now(),
  })
  await ctx.db.patch(channelId, { projectId })
  return projectId
}

export async function requireProject(ctx: QueryCtx, caller: Doc<'members'>, projectId: Id<'projects'>) {
  const project = await ctx.db.get(projectId)
  return project?.teamId === caller.teamId ? project : refuseNotFound()
}

export async function projectsOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Project[]> {
  const projects = await ctx.db
    .query('projects')
    .withIndex('by_team_name', (q) => q.eq('teamId', teamId))
    .take(MAX_TEAM_CHANNELS)
  return projects
    .map(({ _id: projectId, name, channelId, repos }) => ({ projectId, name, channelId, repos: eachOnce(repos) }))
    .sort((a, b) => byName(a.name, b.name))
}

export function requireRepos(typed: string[]): string[] {
  if (typed.length > MAX_REPOS) refuse('invalid', `A project can have at most ${MAX_REPOS} repositories.`)
  for (const text of typed) {
    if (text.length > MAX_REPO_LENGTH || !looksLikeRepo(text)) {
      refuse('invalid', `"${cutWhole(text, MAX_REPO_LENGTH)}" isn't a repository. Write it as owner/name.`)
    }
  }
  return eachOnce(typed)
}

/** In their normal form and order. Two that were kept as different ones may be the same by today's form. */
function eachOnce(repos: string[]): string[] {
  const found = new Map<string, string>()
  for (const repo of repos.map(normalizeRepo)) {
    const key = repoKey(repo)
    if (!found.has(key)) found.set(key, repo)
  }
  return [...found.values()]
}
