import { vAccess, vRuntimeMode } from '@varlo/protocol'
import { v } from 'convex/values'
import { internalMutation } from './_generated/server'
import { logActivity } from './model/activity/activity'
import { refuse, teamMutation, teamQuery } from './model/functions'
import { endRunsOn, endWorkOn } from './model/machines/endingWork'
import { keepRunsWithin } from './model/machines/lowering'
import { requireChangeableMachine } from './model/machines/machines'
import { forgetExpiredCodes, makePairingCode } from './model/machines/pairingCodes'
import { publishedRelease } from './model/machines/release'
import { changeSetting } from './model/machines/settings'
import { resumeSharingOn, stopSharingOn, unlinkMachine } from './model/machines/sharing'
import { type LinkedMachine, listLinked, listMachines } from './model/machines/showMachine'
import { getRow } from './model/rows'
import { machineChanged } from './model/tasks/queue'

const machineId = v.id('machines')

export const list = teamQuery({
  scope: 'zozu.read',
  description: "The team's linked computers with their limits and free slots: yours first, then the team's own.",
  args: {},
  handler: (ctx) => listMachines(ctx, ctx.caller),
})

export const linked = teamQuery({
  scope: 'zozu.read',
  description: 'The same computers without what runs there: this changes only when they do.',
  args: {},
  handler: (ctx): Promise<LinkedMachine[]> => listLinked(ctx, ctx.caller),
})

export const createPairingCode = teamMutation({
  scope: 'machines.manage',
  description: 'Make a code that links one computer to the team. Give it to `varlo-bridge pair` within 30 minutes.',
  args: { name: v.string(), belongsToTeam: v.optional(v.boolean()) },
  help: { name: 'What the machine will be called.', belongsToTeam: 'Link it as a team machine. For admins.' },
  handler: (ctx, args) => makePairingCode(ctx, args),
})

export const bridgeRelease = teamQuery({
  scope: 'zozu.read',
  description: 'Where to download the bridge for a computer without the app, or null when none is published.',
  args: {},
  handler: publishedRelease,
})

export const updateSettings = teamMutation({
  scope: 'machines.manage',
  description: 'Change one setting of a machine. It never goes above the limits that are set on the computer itself.',
  args: {
    machineId,
    mostOpenAccess: v.optional(vAccess),
    mostPermissiveMode: v.optional(vRuntimeMode),
    slots: v.optional(v.number()),
    longestProfileMs: v.optional(v.number()),
  },
  help: {
    mostOpenAccess:
      'The most open access of its terminals. Below drive, teammates start no runs on a personal machine.',
    mostPermissiveMode: 'The freest permission mode that a run may start in.',
    slots: 'How many terminals teammates and agents may run there at once.',
    longestProfileMs: 'How long it keeps a login profile: 0, 86400000, 604800000 or 2592000000.',
  },
  handler: async (ctx, { machineId, ...change }) => {
    await changeSetting(ctx, await requireChangeableMachine(ctx, ctx.caller, machineId), change)
    await machineChanged(ctx, machineId)
  },
})

export const stopSharing = teamMutation({
  scope: 'machines.manage',
  description: 'End everything that a machine shares, and let it take no runs until you resume.',
  args: { machineId },
  handler: async (ctx, args) => stopSharingOn(ctx, await requireChangeableMachine(ctx, ctx.caller, args.machineId)),
})

export const resumeSharing = teamMutation({
  scope: 'machines.manage',
  description: "Let a machine take runs again. A stop made on the computer itself can't be lifted from here.",
  args: { machineId },
  handler: async (ctx, args) => resumeSharingOn(ctx, await requireChangeableMachine(ctx, ctx.caller, args.machineId)),
})

export const unlink = teamMutation({
  scope: 'machines.manage',
  description: 'Take a machine out of the team. Its runs end, and its bridge deletes the login profiles there.',
  args: { machineId },
  handler: async (ctx, { machineId }) => {
    const machine = await requireChangeableMachine(ctx, ctx.caller, machineId)
    if (machine.cloudId) refuse('conflict', 'Delete this cloud machine instead.')
    await unlinkMachine(ctx, machine)
    await logActivity(ctx, ctx.caller, 'machine.unlinked', machineId)
  },
})

export const endRest = internalMutation({
  args: { machineId, runIds: v.optional(v.array(v.id('runs'))), failReason: v.string() },
  handler: (ctx, { machineId, runIds, failReason }): Promise<void> =>
    runIds ? endRunsOn(ctx, machineId, runIds, failReason) : endWorkOn(ctx, machineId, failReason),
})

export const lowerRest = internalMutation({
  // An earlier build named the runs that were left. Without `before` all are gone through again.
  args: { machineId, narrows: v.boolean(), before: v.optional(v.number()), runIds: v.optional(v.array(v.id('runs'))) },
  handler: (ctx, { machineId, narrows, before }): Promise<void> => keepRunsWithin(ctx, machineId, narrows, before),
})

/** For a member who has left. */
export const unlinkLeft = internalMutation({
  args: { machineId },
  handler: async (ctx, { machineId }): Promise<void> => unlinkMachine(ctx, await getRow(ctx, machineId)),
})

export const sweepCodes = internalMutation({ args: {}, handler: forgetExpiredCodes })
