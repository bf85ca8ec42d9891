import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MAX_TASK_FILES } from '../../lib/fileRules'
import { type FileRow, filesOf, requireFile } from '../files/files'
import { refuse } from '../functions/refuse'

const MAX_CHOICES = 10

export interface LinkedFile {
  fileId: Id<'files'>
  name: string
  size: number
}

/** In the order in which they were linked. */
export async function linkedFilesOf(ctx: QueryCtx, taskId: Id<'tasks'>): Promise<LinkedFile[]> {
  const files = await Promise.all((await linksOf(ctx, taskId)).map((link) => ctx.db.get(link.fileId)))
  return files.flatMap((file) => (file ? [linkedFile(file)] : []))
}

export async function fileChoices(ctx: QueryCtx, projectId: Id<'projects'>, prefix: string) {
  const files = await filesOf(ctx, projectId, prefix, MAX_CHOICES + 1)
  return { files: files.slice(0, MAX_CHOICES).map(linkedFile), more: files.length > MAX_CHOICES }
}

/** Each once. */
export async function requireLinkable(
  ctx: QueryCtx,
  member: Doc<'members'>,
  projectId: Id<'projects'> | undefined,
  wanted: Id<'files'>[],
): Promise<Id<'files'>[]> {
  const fileIds = [...new Set(wanted)]
  if (fileIds.length > MAX_TASK_FILES) refuse('invalid', `Up to ${MAX_TASK_FILES} files per task.`)
  for (const fileId of fileIds) {
    const file = await requireFile(ctx, member, fileId)
    if (file.projectId !== projectId) refuse('invalid', `${file.name} isn't in this task's project.`)
  }
  return fileIds
}

export async function setLinkedFiles(ctx: MutationCtx, taskId: Id<'tasks'>, fileIds: Id<'files'>[]): Promise<void> {
  const links = await linksOf(ctx, taskId)
  for (const link of links) if (!fileIds.includes(link.fileId)) await ctx.db.delete(link._id)
  for (const fileId of fileIds) {
    if (!links.some((link) => link.fileId === fileId)) await ctx.db.insert('taskFiles', { taskId, fileId })
  }
}

/** Gives how many went. */
export async function dropLinksTo(ctx: MutationCtx, fileId: Id<'files'>, limit: number): Promise<number> {
  const links = await ctx.db
    .query('taskFiles')
    .withIndex('by_file', (q) => q.eq('fileId', fileId))
    .take(limit)
  for (const link of links) await ctx.db.delete(link._id)
  return links.length
}

function linksOf(ctx: QueryCtx, taskId: Id<'tasks'>) {
  return ctx.db
    .query('taskFiles')
    .withIndex('by_task', (q) => q.eq('taskId', taskId))
    .take(MAX_TASK_FILES)
}

function linkedFile({ _id: fileId, name, size }: FileRow): LinkedFile {
  return { fileId, name, size }
}
