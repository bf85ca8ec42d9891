import { v } from 'convex/values'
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
  description: "Replace a project's list of repositories.",
  args: { projectId: v.id('projects'), repos },
  help: { repos: REPOS_HELP },
  handler: async (ctx, { projectId, repos }) => {
    await requireProject(ctx, ctx.caller, projectId)
    await ctx.db.patch(projectId, { repos: requireRepos(repos) })
  },
})
