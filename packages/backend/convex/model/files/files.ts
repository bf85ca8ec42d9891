/*
 * Finds, lists and adds the files of a project, and checks their names and number. Lookups go
 * through `nameKey`, the name in lower case, so names that differ only in case count as the same.
 * `addFile` checks neither room nor name: callers use `requireFileName`, `findByName` and
 * `requireRoomForFile` before it.
 */
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MAX_FILE_NAME_LENGTH } from '../../lib/fileRules'
import { byName } from '../../lib/nameOrder'
import { refuseNotFound } from '../channels/access'
import { requireName } from '../functions/checks'
import { refuse } from '../functions/refuse'

const MAX_PROJECT_FILES = 2000
/**
 * The highest code point. Put after a prefix it ends the range: for "re", the keys from "re" up to
 * this bound include "report".
 */
const AFTER_ALL_LETTERS = '\u{10FFFF}'

export type FileRow = Doc<'files'>
export type FileFormat = FileRow['format']

type NewFile = Pick<FileRow, 'projectId' | 'name' | 'format' | 'size' | 'storageId' | 'contentType' | 'fromMessageId'>

export async function findFile(ctx: QueryCtx, caller: Doc<'members'>, fileId: Id<'files'>): Promise<FileRow | null> {
  const file = await ctx.db.get(fileId)
  // A file of another team is treated like one that doesn't exist, so callers can't tell the two
  // apart.
  return file?.teamId === caller.teamId ? file : null
}

export async function requireFile(ctx: QueryCtx, caller: Doc<'members'>, fileId: Id<'files'>): Promise<FileRow> {
  return (await findFile(ctx, caller, fileId)) ?? refuseNotFound()
}

export async function findByName(ctx: QueryCtx, projectId: Id<'projects'>, name: string): Promise<FileRow | null> {
  const key = name.toLowerCase()
  // Older rows have a Mac's names as it writes them, with the letters in pieces.
  for (const nameKey of new Set([key, key.normalize('NFD')])) {
    const file = await ctx.db
      .query('files')
      .withIndex('by_project_nameKey', (q) => q.eq('projectId', projectId).eq('nameKey', nameKey))
      .first()
    if (file) return file
  }
  return null
}

/** By name. */
export async function filesOf(ctx: QueryCtx, projectId: Id<'projects'>, prefix = '', limit = MAX_PROJECT_FILES) {
  // Lower case to match `nameKey`. An empty prefix covers all names.
  const from = cutWhole(prefix, MAX_FILE_NAME_LENGTH * 2).toLowerCase()
  const files = await ctx.db
    .query('files')
    .withIndex('by_project_nameKey', (q) =>
      q
        .eq('projectId', projectId)
        .gte('nameKey', from)
        .lt('nameKey', from + AFTER_ALL_LETTERS),
    )
    .take(limit)
  // The limit is applied in `nameKey` order, and only the rows it let through are then sorted for
  // display.
  return files.sort((a, b) => byName(a.name, b.name))
}

export function requireFileName(typed: string): string {
  const name = requireName(typed, 'Give the file a name.', MAX_FILE_NAME_LENGTH)
  // `\p{Cc}` matches control characters, line breaks and tabs among them.
  return /\p{Cc}/u.test(name) ? refuse('invalid', "A file's name is one line of text.") : name
}

export async function requireRoomForFile(ctx: QueryCtx, projectId: Id<'projects'>): Promise<void> {
  // `filesOf` stops at the same maximum, so a full project gives exactly that many rows.
  if ((await filesOf(ctx, projectId)).length >= MAX_PROJECT_FILES) {
    refuse('invalid', `A project can have at most ${MAX_PROJECT_FILES} files. Delete one first.`)
  }
}

/**
 * `nameKey` is derived here. Whatever changes a name later must change both, or `findByName` will
 * miss the file.
 */
export function addFile(ctx: MutationCtx, maker: Doc<'members'>, fields: NewFile): Promise<Id<'files'>> {
  return ctx.db.insert('files', {
    ...fields,
    teamId: maker.teamId,
    nameKey: fields.name.toLowerCase(),
    openComments: 0,
    createdBy: maker._id,
    updatedBy: maker._id,
    updatedAt: Date.now(),
  })
}

export function countOpenComments(ctx: MutationCtx, file: FileRow, change: 1 | -1): Promise<void> {
  // Counts from the row passed in, so it must be freshly read: a row with 3, passed twice with 1,
  // ends at 4.
  return ctx.db.patch(file._id, { openComments: file.openComments + change })
}

/** Whether a project file has these bytes, which then outlive the message that they came with. */
export async function keepsBytes(ctx: QueryCtx, storageId: Id<'_storage'>): Promise<boolean> {
  // One row is enough to keep the bytes, so the caller's own row must already have let go of them.
  const keeper = await ctx.db
    .query('files')
    .withIndex('by_storage', (q) => q.eq('storageId', storageId))
    .first()
  return keeper !== null
}
