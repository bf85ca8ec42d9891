import { vAccess } from '@varlo/protocol'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import type { Doc, Id } from './_generated/dataModel'
import type { MutationCtx } from './_generated/server'
import { requireWebAddress } from './model/browsers/addresses'
import { findBrowser, goingBrowserIn, requireBrowser, requireLive, showBrowser } from './model/browsers/browsers'
import * as control from './model/browsers/control'
import { startBrowser, stopBrowser } from './model/browsers/lifecycle'
import { saveLimits, showSettings } from './model/browsers/settings'
import { browserLimits } from './model/browsers/tables'
import { joinBrowser } from './model/browsers/viewers'
import { requireChannel } from './model/channels/access'
import { refuse, teamMutation, teamQuery } from './model/functions'
import { isAdmin, requireMember } from './model/members/members'
import { usesLoginsOf } from './model/savedLogins/savedLogins'
import { loginsChoice } from './model/savedLogins/using'
import { requireDriver, showWheelRequests } from './model/surfaces/control'
import { addSuggestion, requireMaySuggest, requireSuggestion, showSuggestions } from './model/surfaces/suggestions'
import { recordWatching, stopWatching } from './model/surfaces/watching'

const browserId = v.id('browsers')
const channelId = v.id('channels')
const suggestionId = v.id('suggestions')

export const list = teamQuery({
  scope: 'zozu.read',
  description: "A channel's shared browser while it starts or is live: at most one.",
  args: { channelId },
  handler: async (ctx, { channelId }) => {
    await requireChannel(ctx, ctx.caller, channelId)
    const browser = await goingBrowserIn(ctx, channelId)
    return browser ? [await showBrowser(ctx, browser)] : []
  },
})

export const get = teamQuery({
  scope: 'zozu.read',
  description: 'One shared browser, and for 7 days after its end why it ended.',
  args: { browserId },
  handler: async (ctx, { browserId }) => {
    const browser = await findBrowser(ctx, browserId)
    return browser && showBrowser(ctx, browser)
  },
})

export const start = teamMutation({
  scope: 'browsers.use',
  description: 'Start a shared browser in a channel, with you in control.',
  args: { channelId, access: vAccess, url: v.optional(v.string()), ...loginsChoice },
  help: { newSavedLogin: 'Keep its logins under this name.', savedLoginId: 'Start with these saved logins.' },
  handler: async (ctx, args) => {
    await requireChannel(ctx, ctx.caller, args.channelId)
    return { browserId: await startBrowser(ctx, ctx.caller, args) }
  },
})

export const join = teamMutation({
  scope: 'browsers.use',
  description: 'Get the address of a live browser, and a ticket to connect to it once within 2 minutes.',
  args: { browserId },
  handler: async (ctx, { browserId }) => joinBrowser(ctx, ctx.caller._id, (await requireLive(ctx, browserId))._id),
})

export const watch = teamMutation({
  scope: 'zozu.read',
  description: 'Say every 15 seconds that you are looking at a browser. It ends 5 minutes after the last watcher.',
  args: { browserId },
  handler: async (ctx, { browserId }) => {
    if ((await findBrowser(ctx, browserId))?.status === 'live') await recordWatching(ctx, ctx.caller._id, browserId)
  },
})

export const leave = teamMutation({
  scope: 'browsers.use',
  description: 'Say that you no longer look at a browser.',
  args: { browserId },
  handler: (ctx, { browserId }) => stopWatching(ctx, ctx.caller._id, browserId),
})

export const end = teamMutation({
  scope: 'browsers.use',
  description:
    'End a browser for everyone. For its starter, its driver, admins and whoever saved the logins that it uses.',
  args: { browserId },
  handler: async (ctx, { browserId }) => {
    const found = await ctx.db.get(browserId)
    const isOwnLogin = found !== null && (await usesLoginsOf(ctx, ctx.caller, found))
    const browser = isOwnLogin ? found : await requireBrowser(ctx, browserId)
    const mayEnd =
      isOwnLogin || [browser.startedBy, browser.driver].includes(ctx.caller._id) || (await isAdmin(ctx, ctx.caller))
    if (!mayEnd) refuse('forbidden', 'Only whoever started this browser, whoever is in control or an admin can end it.')
    await stopBrowser(ctx, browser, { endReason: 'ended', endedBy: ctx.caller._id })
  },
})

export const openUrl = teamMutation({
  scope: 'browsers.use',
  description: 'Open a web address in a browser that you control.',
  args: { browserId, url: v.string() },
  handler: async (ctx, { browserId, url }) => {
    await requireDriver(ctx, ctx.caller, await requireLive(ctx, browserId))
    await open(ctx, browserId, requireWebAddress(url))
  },
})

export const suggestUrl = teamMutation({
  scope: 'browsers.use',
  description: 'Suggest a web address to whoever controls a browser.',
  args: { browserId, url: v.string() },
  handler: async (ctx, { browserId, url }) => {
    await requireMaySuggest(ctx, ctx.caller, await requireLive(ctx, browserId))
    await addSuggestion(ctx, ctx.caller, browserId, requireWebAddress(url))
  },
})

export const suggestions = teamQuery({
  scope: 'zozu.read',
  description: 'The suggested addresses that wait in a browser, oldest first.',
  args: { browserId },
  handler: async (ctx, { browserId }) => {
    const waiting = await showSuggestions(ctx, (await requireBrowser(ctx, browserId))._id)
    return waiting.map(({ text, ...suggestion }) => ({ ...suggestion, url: text }))
  },
})

export const openSuggestion = teamMutation({
  scope: 'browsers.use',
  description: 'Open a suggested address in a browser that you control.',
  args: { suggestionId },
  handler: async (ctx, { suggestionId }) => {
    const { browser, url } = await takeSuggestion(ctx, suggestionId)
    await open(ctx, browser._id, url)
  },
})

export const dismissSuggestion = teamMutation({
  scope: 'browsers.use',
  description: 'Turn down a suggested address.',
  args: { suggestionId },
  handler: async (ctx, { suggestionId }) => void (await takeSuggestion(ctx, suggestionId)),
})

export const wheelRequests = teamQuery({
  scope: 'zozu.read',
  description: 'Who asks for control of a browser, oldest first.',
  args: { browserId },
  handler: async (ctx, { browserId }) => showWheelRequests(ctx, (await requireBrowser(ctx, browserId))._id),
})

export const controlRequests = teamQuery({
  scope: 'zozu.read',
  description: 'Who asks for control of the browsers that you are in control of, by conversation.',
  args: {},
  handler: (ctx) => control.requestsWaitingOn(ctx, ctx.caller),
})

export const takeWheel = teamMutation({
  scope: 'browsers.use',
  description: 'Take control of a browser, where its access level lets you.',
  args: { browserId },
  handler: async (ctx, { browserId }) => control.takeControl(ctx, ctx.caller, await requireLive(ctx, browserId)),
})

export const requestWheel = teamMutation({
  scope: 'browsers.use',
  description: 'Ask whoever controls a browser to hand it to you.',
  args: { browserId },
  handler: async (ctx, { browserId }) => control.askForControl(ctx, ctx.caller, await requireLive(ctx, browserId)),
})

export const passWheel = teamMutation({
  scope: 'browsers.use',
  description: 'Hand control of a browser to someone in its channel.',
  args: { browserId, to: v.id('members') },
  handler: async (ctx, { browserId, to }) =>
    control.passControl(ctx, ctx.caller, await requireLive(ctx, browserId), await requireMember(ctx, ctx.caller, to)),
})

export const answerWheelRequest = teamMutation({
  scope: 'browsers.use',
  description: 'Grant or refuse a request for control of a browser that you control.',
  args: { requestId: v.id('wheelRequests'), grant: v.boolean() },
  handler: async (ctx, { requestId, grant }) => {
    const request = (await ctx.db.get(requestId)) ?? refuse('not_found', 'That request is gone.')
    const browser = await requireLive(ctx, request.surface)
    await requireDriver(ctx, ctx.caller, browser)
    if (grant) await control.passControl(ctx, ctx.caller, browser, await requireMember(ctx, ctx.caller, request.from))
    else await ctx.db.delete(requestId)
  },
})

export const setAccess = teamMutation({
  scope: 'browsers.use',
  description: 'Choose what teammates can do in a browser that you started. An admin can lower it.',
  args: { browserId, access: vAccess },
  handler: async (ctx, { browserId, access }) =>
    control.chooseAccess(ctx, ctx.caller, await requireLive(ctx, browserId), access),
})

export const settings = teamQuery({
  scope: 'zozu.read',
  description: "The team's limits for shared browsers, and how much it has used this month.",
  args: {},
  handler: (ctx) => showSettings(ctx, ctx.caller.teamId),
})

export const setSettings = teamMutation({
  scope: 'team.admin',
  only: 'admins',
  description: "Set the team's limits for shared browsers. A lower access level binds live ones at once.",
  args: browserLimits,
  handler: async (ctx, limits) => {
    await saveLimits(ctx, ctx.caller.teamId, limits)
    await control.keepBrowsersWithin(ctx, ctx.caller.teamId, limits.mostOpenAccess)
  },
})

async function takeSuggestion(ctx: MutationCtx & { caller: Doc<'members'> }, suggestionId: Id<'suggestions'>) {
  const { surface, text: url } = await requireSuggestion(ctx, suggestionId)
  const browser = await requireLive(ctx, surface)
  await requireDriver(ctx, ctx.caller, browser)
  await ctx.db.delete(suggestionId)
  return { browser, url }
}

async function open(ctx: MutationCtx, browserId: Id<'browsers'>, url: string): Promise<void> {
  await ctx.scheduler.runAfter(0, internal.browserJobs.open, { browserId, url })
}
