import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { refuse } from '../functions/refuse'
import { accountableId } from '../members/memberRefs'
import { requireProject } from '../projects/projects'
import { getRow } from '../rows'
import { requireLinkable, setLinkedFiles } from './linkedFiles'
import { requireFewNeeds, requireNeedable, requireNoCircle, setNeeds } from './needs'
import { requireDescription, requireTitle } from './tasks'
import { placeOnBoard } from './workState'

const MAX_AT_ONCE = 50
const MAX_KEY_LENGTH = 500

type NewTask = Pick<Doc<'tasks'>, 'title' | 'description' | 'projectId' | 'channelId' | 'idempotencyKey'>

interface PlannedTask {
  title: string
  description?: string
  /** Tasks that exist, or positions in the same plan. */
  needs?: (Id<'tasks'> | number)[]
}

export async function createTask(
  ctx: MutationCtx,
  maker: Doc<'members'>,
  {
    needs = [],
    projectFileIds = [],
    ...fields
  }: Omit<NewTask, 'channelId'> & { needs?: Id<'tasks'>[]; projectFileIds?: Id<'files'>[] },
): Promise<Id<'tasks'>> {
  const madeBefore = await findByKey(ctx, maker.teamId, fields.idempotencyKey)
  if (madeBefore) return madeBefore._id
  const words = requireWords(fields)
  if (fields.projectId) await requireProject(ctx, maker, fields.projectId)
  const needed = await requireNeedable(ctx, maker, needs)
  const fileIds = await requireLinkable(ctx, maker, fields.projectId, projectFileIds)
  const taskId = await addTask(ctx, maker, { ...fields, ...words })
  await setLinkedFiles(ctx, taskId, fileIds)
  await setNeeds(ctx, taskId, needed)
  return taskId
}

/** All or none. */
export async function createPlan(
  ctx: MutationCtx,
  maker: Doc<'members'>,
  { tasks, projectId }: { tasks: PlannedTask[]; projectId?: Id<'projects'> },
): Promise<Id<'tasks'>[]> {
  if (tasks.length < 1 || tasks.length > MAX_AT_ONCE) refuse('invalid', `Pass 1 to ${MAX_AT_ONCE} tasks.`)
  if (projectId) await requireProject(ctx, maker, projectId)
  const plan = await Promise.all(tasks.map((task) => requirePlanned(ctx, maker, task, tasks.length)))
  for (const position of plan.keys()) requireNoCircle(position, (other) => plan[other]?.positions ?? [])

  const made: Doc<'tasks'>[] = []
  for (const { words } of plan) made.push(await getRow(ctx, await addTask(ctx, maker, { ...words, projectId })))
  for (const [position, task] of made.entries()) {
    const { existing = [], positions = [] } = plan[position] ?? {}
    await setNeeds(ctx, task._id, [...existing, ...made.filter((_, other) => positions.includes(other))])
  }
  return made.map((task) => task._id)
}

/** Unless an owner is named, what an agent makes is owned by the person who added it. */
export async function addTask(
  ctx: MutationCtx,
  maker: Doc<'members'>,
  fields: NewTask & { ownerId?: Id<'members'> },
): Promise<Id<'tasks'>> {
  const createdAt = Date.now()
  const taskId = await ctx.db.insert('tasks', {
    ...fields,
    ...placeOnBoard('not_started', { createdAt }),
    teamId: maker.teamId,
    ownerId: fields.ownerId ?? accountableId(maker),
    createdBy: maker._id,
    createdAt,
    workerIds: [],
    workChangedAt: createdAt,
  })
  if (!fields.channelId) await logActivity(ctx, maker, 'task.created', taskId)
  return taskId
}

async function findByKey(ctx: MutationCtx, teamId: Id<'teams'>, key: string | undefined) {
  if (!key) return null
  if (key.length > MAX_KEY_LENGTH) refuse('invalid', `Pass an idempotencyKey of at most ${MAX_KEY_LENGTH} characters.`)
  return ctx.db
    .query('tasks')
    .withIndex('by_team_idempotencyKey', (q) => q.eq('teamId', teamId).eq('idempotencyKey', key))
    .first()
}

function requireWords({ title, description }: PlannedTask) {
  return { title: requireTitle(title), description: requireDescription(description) }
}

async function requirePlanned(ctx: MutationCtx, maker: Doc<'members'>, task: PlannedTask, planLength: number) {
  const needs = [...new Set(task.needs)]
  requireFewNeeds(needs.length)
  const positions = needs.filter((need) => typeof need === 'number')
  if (!positions.every((position) => Number.isInteger(position) && position >= 0 && position < planLength)) {
    refuse('invalid', `A position in needs is a whole number from 0 to ${planLength - 1}.`)
  }
  const taskIds = needs.filter((need) => typeof need === 'string')
  return { words: requireWords(task), positions, existing: await requireNeedable(ctx, maker, taskIds) }
}
