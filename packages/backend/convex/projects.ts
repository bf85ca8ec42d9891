import { v } from 'convex/values'
import { changedRepos } from './lib/repos'
import { teamMutation, teamQuery } from './model/functions'
import { addProject, projectsOf, requireProject, requireRepos } from './model/projects/projects'

const repos = v.array(v.string())
const REPOS_HELP = 'Each as owner/name or as an address. New runs are offered the first.'

export const list = teamQuery({
  scope: 'zozu.read',
  description: "The team's projects by name, each with its channel and repositories.",
  args: {},
  handler: (ctx) => projectsOf(ctx, ctx.caller.teamId),
})

export const create = teamMutation({
  scope: 'work.manage',
  description: 'Make a project, with a channel and a task board of its own.',
  args: { name: v.string(), repos },
  help: { repos: REPOS_HELP },
  handler: (ctx, args) => addProject(ctx, ctx.caller, args),
})

export const setRepos = teamMutation({
  scope: 'work.manage',
  description: "Replace a project's list of repositories, or remove some and add others at its end.",
  args: {
    projectId: v.id('projects'),
    repos: v.optional(repos),
    removeRepos: v.optional(repos),
    addRepos: v.optional(repos),
  },
  help: { repos: `The whole new list. ${REPOS_HELP}` },
  handler: async (ctx, { projectId, repos, ...change }) => {
    const project = await requireProject(ctx, ctx.caller, projectId)
    await ctx.db.patch(projectId, { repos: requireRepos(changedRepos(repos ?? project.repos, change)) })
  },
})
