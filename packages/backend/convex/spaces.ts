import { vAccess, vSpaceAction, vSpaceScreenshot } from '@varlo/protocol'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction, internalMutation } from './_generated/server'
import { refuseNotFound } from './model/channels/access'
import { refuse, teamMutation, teamQuery } from './model/functions'
import { requireChangeableMachine, requireMachine } from './model/machines/machines'
import { requireMember } from './model/members/members'
import { openViewer } from './model/runs/viewer'
import { actOn, finishScreenshot, listActions, pictureOf, showResult } from './model/spaces/actions'
import { shareSpace, unshareSpace } from './model/spaces/sharing'
import { listFound, listSpaces, showSpace } from './model/spaces/showSpace'
import { findSpace, requireSpace } from './model/spaces/spaces'
import { requireSpaceSurface, spaceSurface } from './model/spaces/surface'
import { spacesTables } from './model/spaces/tables'
import { closeViewOf, openViewOf, showGrant } from './model/spaces/views'
import { chooseAccess, requireMayUnshare } from './model/surfaces/access'
import {
  answerRequest,
  askForControl,
  passControl,
  requireDriver,
  showWheelRequests,
  takeControl,
} from './model/surfaces/control'
import { addSuggestion, requireMaySuggest, requireSuggestion, showSuggestions } from './model/surfaces/suggestions'
import { recordWatching } from './model/surfaces/watching'

const MAX_SUGGESTION_LENGTH = 500

const machineId = v.id('machines')
const spaceId = v.id('spaces')
const actionId = v.id('spaceActions')

export const found = teamQuery({
  scope: 'zozu.read',
  description: 'The Spaces, remote desktops, that Cua knows on a machine. A shared one has its spaceId.',
  args: { machineId },
  handler: async (ctx, { machineId }) =>
    listFound(ctx, openViewer(ctx, ctx.caller), (await requireMachine(ctx, ctx.caller, machineId))._id),
})

export const list = teamQuery({
  scope: 'zozu.read',
  description: 'The Spaces that a machine shares.',
  args: { machineId },
  handler: async (ctx, { machineId }) =>
    listSpaces(ctx, openViewer(ctx, ctx.caller), (await requireMachine(ctx, ctx.caller, machineId))._id),
})

export const get = teamQuery({
  scope: 'zozu.read',
  description: 'One Space: its status, access, who is in control and who watches.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => {
    const space = await findSpace(ctx, ctx.caller, spaceId)
    return space && showSpace(ctx, openViewer(ctx, ctx.caller), space)
  },
})

export const share = teamMutation({
  scope: 'machines.manage',
  description: 'Share a Space of your machine with the team. You are in control of it.',
  args: { machineId, spaceRef: v.string(), access: vAccess },
  help: { spaceRef: 'From spaces.found.' },
  handler: async (ctx, { machineId, ...asked }) => ({
    spaceId: await shareSpace(ctx, ctx.caller, await requireChangeableMachine(ctx, ctx.caller, machineId), asked),
  }),
})

export const stopSharing = teamMutation({
  scope: 'spaces.drive',
  description: 'Stop sharing a Space. It runs on where it is.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => {
    const space = await requireSpace(ctx, spaceId)
    await requireMayUnshare(ctx, ctx.caller, spaceSurface(space))
    await unshareSpace(ctx, space)
  },
})

export const openView = teamMutation({
  scope: 'zozu.read',
  description: "Ask for a view of a Space's screen, in place of your last. Its addresses come in spaces.myView.",
  args: { spaceId },
  handler: async (ctx, { spaceId }) => openViewOf(ctx, await requireSpace(ctx, spaceId)),
})

export const myView = teamQuery({
  scope: 'zozu.read',
  description: 'Your view of a Space, if you have one. It lasts while you call spaces.watch.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => {
    const space = await findSpace(ctx, ctx.caller, spaceId)
    return space && showGrant(ctx, space)
  },
})

export const closeView = teamMutation({
  scope: 'zozu.read',
  description: 'Give up your view of a Space.',
  args: { spaceId },
  handler: (ctx, { spaceId }) => closeViewOf(ctx, ctx.caller._id, spaceId),
})

export const watch = teamMutation({
  scope: 'zozu.read',
  description: 'Show as watching a Space. Repeat it every 15 seconds while you do.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => {
    if ((await requireSpace(ctx, spaceId)).endedAt === undefined) await recordWatching(ctx, ctx.caller._id, spaceId)
  },
})

export const setAccess = teamMutation({
  scope: 'spaces.drive',
  description:
    'Set what teammates may do in a Space. Its sharer may open it up; whoever owns the machine may lower it.',
  args: { spaceId, access: vAccess },
  handler: async (ctx, { spaceId, access }) =>
    chooseAccess(ctx, ctx.caller, await requireSpaceSurface(ctx, spaceId), access),
})

export const takeWheel = teamMutation({
  scope: 'spaces.drive',
  description: 'Take control of a Space, where its access allows that.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => takeControl(ctx, ctx.caller, await requireSpaceSurface(ctx, spaceId)),
})

export const requestWheel = teamMutation({
  scope: 'spaces.drive',
  description: 'Ask whoever is in control of a Space to hand it to you.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => askForControl(ctx, ctx.caller, await requireSpaceSurface(ctx, spaceId)),
})

export const passWheel = teamMutation({
  scope: 'spaces.drive',
  description: 'Hand control of a Space to a person or an agent.',
  args: { spaceId, to: v.id('members') },
  handler: async (ctx, { spaceId, to }) => {
    const space = await requireSpaceSurface(ctx, spaceId)
    await passControl(ctx, ctx.caller, space, await requireMember(ctx, ctx.caller, to))
  },
})

export const wheelRequests = teamQuery({
  scope: 'zozu.read',
  description: 'Who asks for control of a Space, oldest first.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => showWheelRequests(ctx, (await requireSpace(ctx, spaceId))._id),
})

export const answerWheelRequest = teamMutation({
  scope: 'spaces.drive',
  description: 'Hand control of a Space to someone who asked for it, or turn them down.',
  args: { requestId: v.id('wheelRequests'), grant: v.boolean() },
  handler: (ctx, args) => answerRequest(ctx, args, requireSpaceSurface),
})

export const suggest = teamMutation({
  scope: 'spaces.drive',
  description: 'Propose, in words, what whoever is in control of a Space should do.',
  args: { spaceId, text: v.string() },
  handler: async (ctx, { spaceId, text }) => {
    await requireMaySuggest(ctx, ctx.caller, await requireSpaceSurface(ctx, spaceId))
    if (!text.trim() || text.length > MAX_SUGGESTION_LENGTH) {
      refuse('invalid', `Pass a text of 1 to ${MAX_SUGGESTION_LENGTH} characters.`)
    }
    await addSuggestion(ctx, ctx.caller, spaceId, text)
  },
})

export const suggestions = teamQuery({
  scope: 'zozu.read',
  description: 'What was suggested for a Space and still waits, oldest first.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => showSuggestions(ctx, (await requireSpace(ctx, spaceId))._id),
})

export const answerSuggestion = teamMutation({
  scope: 'spaces.drive',
  description: 'Take a suggestion off the list of a Space that you control, done or not.',
  args: { suggestionId: v.id('suggestions'), done: v.boolean() },
  handler: async (ctx, { suggestionId }) => {
    const { surface } = await requireSuggestion(ctx, suggestionId)
    await requireDriver(ctx, ctx.caller, await requireSpace(ctx, surface))
    await ctx.db.delete(suggestionId)
  },
})

export const actions = teamQuery({
  scope: 'zozu.read',
  description: 'Who did what in a Space through spaces.act, newest first.',
  args: { spaceId },
  handler: async (ctx, { spaceId }) => listActions(ctx, (await requireSpace(ctx, spaceId))._id),
})

export const act = teamMutation({
  scope: 'spaces.drive',
  description: 'Take a screenshot, click, scroll or type in a Space that you control. Then read spaces.actionResult.',
  args: { spaceId, action: vSpaceAction },
  help: { action: "With a screenshot's screenshotId, points are pixels of that picture." },
  handler: async (ctx, { spaceId, action }) => ({
    actionId: await actOn(ctx, ctx.caller, await requireSpace(ctx, spaceId), action),
  }),
})

export const actionResult = teamQuery({
  scope: 'zozu.read',
  description: "What became of an action in a Space. A screenshot's address lasts a day.",
  args: { actionId },
  handler: async (ctx, { actionId }) => {
    const action = (await ctx.db.get(actionId)) ?? refuseNotFound()
    await requireSpace(ctx, action.spaceId)
    return showResult(action)
  },
})

export const storeScreenshot = internalAction({
  args: { actionId, screenshot: vSpaceScreenshot },
  handler: async (ctx, { actionId, screenshot }): Promise<void> => {
    const { image: _image, ...facts } = screenshot
    const picture = pictureOf(screenshot)
    const stored = picture && { ...facts, storageId: await ctx.storage.store(picture) }
    await ctx.runMutation(internal.spaces.keepScreenshot, { actionId, screenshot: stored })
  },
})

export const keepScreenshot = internalMutation({
  args: { actionId, screenshot: spacesTables.spaceActions.validator.fields.screenshot },
  handler: (ctx, { actionId, screenshot }): Promise<void> => finishScreenshot(ctx, actionId, screenshot),
})

export const forgetScreenshot = internalMutation({
  args: { actionId },
  handler: async (ctx, { actionId }): Promise<void> => {
    const storageId = (await ctx.db.get(actionId))?.screenshot?.storageId
    if (storageId && (await ctx.db.system.get(storageId))) await ctx.storage.delete(storageId)
    await ctx.db.patch(actionId, { screenshot: undefined })
  },
})
