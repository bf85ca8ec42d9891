import { vAccess, vRuntimeMode } from '@varlo/protocol'
import { paginationOptsValidator } from 'convex/server'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalMutation } from './_generated/server'
import { teamMutation, teamQuery } from './model/functions'
import { requireMember } from './model/members/members'
import { KEY_HELP, postOnce } from './model/messages/postKeys'
import { vUploadedFile } from './model/messages/uploads'
import { chooseAccess } from './model/surfaces/access'
import {
  answerRequest,
  askForControl,
  passControl,
  requireDriver,
  showWheelRequests,
  takeControl,
} from './model/surfaces/control'
import { requireSuggestion, showSuggestions } from './model/surfaces/suggestions'
import { giveUpAttempt } from './model/threads/answering'
import { checkPendingStop } from './model/threads/ending'
import { forgetSomeItems } from './model/threads/forgetting'
import {
  interruptThread,
  putAwayMessage,
  sendIntoThread,
  sentMessagesPage,
  suggestMessage,
} from './model/threads/messages'
import { askForMode, checkLowering } from './model/threads/modes'
import { itemsPage } from './model/threads/showItems'
import { showThread } from './model/threads/showThread'
import { requireThreadSurface } from './model/threads/surface'
import { requireThread, threadOf } from './model/threads/threads'
import { askForDiff, askForOlder, findDiff, watchThread } from './model/threads/viewing'

// A thread is always named by its run.
const runId = v.id('runs')
const suggestionId = v.id('suggestions')
const turn = v.number()

export const get = teamQuery({
  scope: 'zozu.read',
  description: "A run's T3 Code thread: its access, mode, who is in control and who watches.",
  args: { runId },
  handler: async (ctx, { runId }) => showThread(ctx, ctx.caller, await requireThread(ctx, runId)),
})

export const items = teamQuery({
  scope: 'zozu.read',
  description: "A thread's conversation, newest first. It is kept current only while someone calls threads.watch.",
  args: { runId, paginationOpts: paginationOptsValidator },
  handler: async (ctx, { runId, paginationOpts }) => itemsPage(ctx, await requireThread(ctx, runId), paginationOpts),
})

export const watch = teamMutation({
  scope: 'zozu.read',
  description: 'Have a thread open, so that its machine sends its conversation. Repeat it every 15 seconds.',
  args: { runId },
  handler: async (ctx, { runId }) => watchThread(ctx, ctx.caller, await requireThread(ctx, runId)),
})

export const loadOlder = teamMutation({
  scope: 'terminals.drive',
  description: "Ask a thread's machine for the items before the earliest that the room has.",
  args: { runId },
  handler: async (ctx, { runId }) => askForOlder(ctx, await requireThread(ctx, runId)),
})

export const requestDiff = teamMutation({
  scope: 'terminals.drive',
  description: "Ask a thread's machine for what one turn changed. It arrives in threads.diff.",
  args: { runId, turn },
  help: { turn: 'From a checkpoint among its items.' },
  handler: async (ctx, { runId, turn }) => askForDiff(ctx, await requireThread(ctx, runId), turn),
})

export const diff = teamQuery({
  scope: 'zozu.read',
  description: 'What one turn of a thread changed. Null until threads.requestDiff has asked for it.',
  args: { runId, turn },
  handler: async (ctx, { runId, turn }) => {
    await requireThread(ctx, runId)
    const row = await findDiff(ctx, runId, turn)
    return row && { status: row.status, error: row.error, diff: row.diff, cut: row.cut }
  },
})

export const send = teamMutation({
  scope: 'terminals.drive',
  description: 'Write into a thread that you control. While a turn runs, the message waits for the next.',
  args: {
    runId,
    text: v.string(),
    attachments: v.optional(v.array(vUploadedFile)),
    idempotencyKey: v.optional(v.string()),
  },
  help: { idempotencyKey: KEY_HELP },
  handler: async (ctx, { runId, idempotencyKey: key, ...message }) => {
    const thread = await requireThread(ctx, runId)
    const posting = { table: 'threadMessages', caller: `${ctx.caller._id} in ${runId}`, key } as const
    return { messageId: await postOnce(ctx, posting, () => sendIntoThread(ctx, ctx.caller, thread, message)) }
  },
})

export const messages = teamQuery({
  scope: 'zozu.read',
  description: 'Who sent what into a thread from the room, newest first.',
  args: { runId, paginationOpts: paginationOptsValidator },
  handler: async (ctx, { runId, paginationOpts }) =>
    sentMessagesPage(ctx, await requireThread(ctx, runId), paginationOpts),
})

export const dismissMessage = teamMutation({
  scope: 'terminals.drive',
  description: "Put away a message of yours that didn't reach its thread.",
  args: { messageId: v.id('threadMessages') },
  handler: (ctx, { messageId }) => putAwayMessage(ctx, ctx.caller, messageId),
})

export const interrupt = teamMutation({
  scope: 'terminals.drive',
  description: 'Break off the running turn of a thread that you control. The thread stays open.',
  args: { runId },
  handler: async (ctx, { runId }) => interruptThread(ctx, ctx.caller, await requireThread(ctx, runId)),
})

export const setMode = teamMutation({
  scope: 'terminals.drive',
  description: "Change what a thread's agent may do without asking. Only whoever is in control may allow more.",
  args: { runId, runtimeMode: vRuntimeMode },
  handler: async (ctx, { runId, runtimeMode }) =>
    askForMode(ctx, ctx.caller, await requireThread(ctx, runId), runtimeMode),
})

export const setAccess = teamMutation({
  scope: 'terminals.drive',
  description:
    'Set what teammates may do in a thread. Its starter may open it up; whoever owns the machine may lower it.',
  args: { runId, access: vAccess },
  handler: async (ctx, { runId, access }) =>
    chooseAccess(ctx, ctx.caller, await requireThreadSurface(ctx, runId), access),
})

export const takeWheel = teamMutation({
  scope: 'terminals.drive',
  description: 'Take control of a thread, where its access allows that.',
  args: { runId },
  handler: async (ctx, { runId }) => takeControl(ctx, ctx.caller, await requireThreadSurface(ctx, runId)),
})

export const requestWheel = teamMutation({
  scope: 'terminals.drive',
  description: 'Ask whoever is in control of a thread to hand it to you.',
  args: { runId },
  handler: async (ctx, { runId }) => askForControl(ctx, ctx.caller, await requireThreadSurface(ctx, runId)),
})

export const passWheel = teamMutation({
  scope: 'terminals.drive',
  description: 'Hand control of a thread to a person or an agent.',
  args: { runId, to: v.id('members') },
  handler: async (ctx, { runId, to }) =>
    passControl(ctx, ctx.caller, await requireThreadSurface(ctx, runId), await requireMember(ctx, ctx.caller, to)),
})

export const wheelRequests = teamQuery({
  scope: 'zozu.read',
  description: 'Who asks for control of a thread, oldest first.',
  args: { runId },
  handler: async (ctx, { runId }) => showWheelRequests(ctx, (await requireThread(ctx, runId)).runId),
})

export const answerWheelRequest = teamMutation({
  scope: 'terminals.drive',
  description: 'Hand control of a thread to someone who asked for it, or turn them down.',
  args: { requestId: v.id('wheelRequests'), grant: v.boolean() },
  handler: (ctx, args) => answerRequest(ctx, args, requireThreadSurface),
})

export const suggest = teamMutation({
  scope: 'terminals.drive',
  description: 'Propose a message to whoever is in control of a thread.',
  args: { runId, text: v.string() },
  handler: async (ctx, { runId, text }) => suggestMessage(ctx, ctx.caller, await requireThread(ctx, runId), text),
})

export const suggestions = teamQuery({
  scope: 'zozu.read',
  description: 'The messages that were suggested for a thread and still wait, oldest first.',
  args: { runId },
  handler: async (ctx, { runId }) => showSuggestions(ctx, (await requireThread(ctx, runId)).runId),
})

export const sendSuggestion = teamMutation({
  scope: 'terminals.drive',
  description: 'Send a suggested message into the thread that you control.',
  args: { suggestionId, text: v.optional(v.string()) },
  help: { text: 'Your edit of it.' },
  handler: async (ctx, { suggestionId, text }) => {
    const suggestion = await requireSuggestion(ctx, suggestionId)
    const message = { text: text ?? suggestion.text, suggestedBy: suggestion.from }
    await sendIntoThread(ctx, ctx.caller, await requireThread(ctx, suggestion.surface), message)
    await ctx.db.delete(suggestionId)
  },
})

export const dismissSuggestion = teamMutation({
  scope: 'terminals.drive',
  description: 'Drop a suggested message without sending it.',
  args: { suggestionId },
  handler: async (ctx, { suggestionId }) => {
    const { surface } = await requireSuggestion(ctx, suggestionId)
    await requireDriver(ctx, ctx.caller, await requireThreadSurface(ctx, surface))
    await ctx.db.delete(suggestionId)
  },
})

export const checkStop = internalMutation({
  args: { runId, stopRequestId: v.string(), wasOnline: v.boolean() },
  handler: (ctx, check): Promise<void> => checkPendingStop(ctx, check),
})

export const checkMode = internalMutation({
  args: { runId, wasOnline: v.boolean() },
  handler: async (ctx, { runId, wasOnline }): Promise<void> => {
    const thread = await threadOf(ctx, await ctx.db.get(runId))
    if (thread) await checkLowering(ctx, thread, wasOnline)
  },
})

export const checkAnswer = internalMutation({
  args: { runId, requestId: v.string() },
  handler: (ctx, { runId, requestId }): Promise<void> => giveUpAttempt(ctx, runId, requestId),
})

export const sweepItems = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    if (await forgetSomeItems(ctx)) await ctx.scheduler.runAfter(0, internal.threads.sweepItems, {})
  },
})
