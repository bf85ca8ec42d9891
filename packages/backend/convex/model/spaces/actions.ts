import type { BridgeMessageOf, SpaceAction, SpaceScreenshot } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { fileUrl } from '../http/fileLinks'
import { requireOnline } from '../machines/machines'
import { memberReader, named } from '../members/memberRefs'
import { findRow, getRow } from '../rows'
import { acceptControl } from '../runs/lifecycle'
import { requireDriver } from '../surfaces/control'
import { requireRunning, type Space } from './spaces'

const LISTED_ACTIONS = 50
const MAX_PENDING_ACTIONS = 100
const MAX_ACTION_LENGTH = 10_000
const MAX_ERROR_LENGTH = 500
const MAX_IMAGE_LENGTH = 1_000_000

type Action = Doc<'spaceActions'>

export async function actOn(ctx: MutationCtx, member: Doc<'members'>, space: Space, action: SpaceAction) {
  requireRunning(space)
  await requireDriver(ctx, member, space)
  const machine = await getRow(ctx, space.machineId)
  requireOnline(machine)
  requireSendable(action)
  const spaceId = space._id
  if ((await pendingActionsOf(ctx, spaceId)).length >= MAX_PENDING_ACTIONS) {
    refuse('conflict', `${MAX_PENDING_ACTIONS} actions wait already.`)
  }
  const actionId = await ctx.db.insert('spaceActions', {
    spaceId,
    by: member._id,
    action,
    at: Date.now(),
    status: 'pending',
  })
  await queueToBridge(ctx, machine, { type: 'space_action', spaceId, actionId, from: named(member), action })
  await acceptControl(ctx, space.runId, member)
  return actionId
}

export async function listActions(ctx: QueryCtx, spaceId: Id<'spaces'>) {
  const memberRef = memberReader(ctx)
  const rows = await ctx.db
    .query('spaceActions')
    .withIndex('by_space', (q) => q.eq('spaceId', spaceId))
    .order('desc')
    .take(LISTED_ACTIONS)
  return Promise.all(
    rows.map(async ({ _id, action, status, error, by, at }) => {
      return { actionId: _id, action, status, error, by: await memberRef(by), at }
    }),
  )
}

export function showResult({ status, error, screenshot }: Action) {
  if (!screenshot) return { status, error }
  const { storageId, ...picture } = screenshot
  const url = fileUrl({ storageId, name: `screenshot.${picture.format}`, contentType: `image/${picture.format}` })
  return { status, screenshot: { url, ...picture } }
}

export async function takeActionResult(ctx: MutationCtx, space: Space, report: BridgeMessageOf<'space_action_result'>) {
  const action = await findRow(ctx, 'spaceActions', report.actionId)
  if (action?.spaceId !== space._id || action.status !== 'pending') return
  const { ok, error, screenshot } = report
  if (!ok) return ctx.db.patch(action._id, { status: 'failed', error: error && cutWhole(error, MAX_ERROR_LENGTH) })
  if (!screenshot) return ctx.db.patch(action._id, { status: 'done' })
  if (JSON.stringify(screenshot).length > MAX_IMAGE_LENGTH) return finishScreenshot(ctx, action._id, undefined)
  // A mutation can't store a file.
  await ctx.scheduler.runAfter(0, internal.spaces.storeScreenshot, { actionId: action._id, screenshot })
}

export async function finishScreenshot(
  ctx: MutationCtx,
  actionId: Id<'spaceActions'>,
  screenshot: Action['screenshot'],
) {
  if (!screenshot) return ctx.db.patch(actionId, { status: 'failed', error: "The screenshot couldn't be kept." })
  await ctx.db.patch(actionId, { status: 'done', error: undefined, screenshot })
  await ctx.scheduler.runAfter(DAY_MS, internal.spaces.forgetScreenshot, { actionId })
}

export function pictureOf({ image, format }: SpaceScreenshot): Blob | undefined {
  try {
    return new Blob([Uint8Array.from(atob(image), (character) => character.charCodeAt(0))], { type: `image/${format}` })
  } catch {
    return undefined
  }
}

/** Else whoever waits for a result would wait for ever. */
export async function failPendingActions(ctx: MutationCtx, spaceId: Id<'spaces'>): Promise<void> {
  for (const { _id } of await pendingActionsOf(ctx, spaceId)) {
    await ctx.db.patch(_id, { status: 'failed', error: 'space_not_shared' })
  }
}

function requireSendable(action: SpaceAction): void {
  if (Object.values(action).some((value) => typeof value === 'number' && !Number.isFinite(value))) {
    refuse('invalid', 'Pass the numbers of an action as finite ones.')
  }
  if (JSON.stringify(action).length > MAX_ACTION_LENGTH) {
    refuse('invalid', `Pass an action of at most ${MAX_ACTION_LENGTH} characters.`)
  }
}

function pendingActionsOf(ctx: QueryCtx, spaceId: Id<'spaces'>): Promise<Action[]> {
  return ctx.db
    .query('spaceActions')
    .withIndex('by_space_status', (q) => q.eq('spaceId', spaceId).eq('status', 'pending'))
    .take(MAX_PENDING_ACTIONS)
}
