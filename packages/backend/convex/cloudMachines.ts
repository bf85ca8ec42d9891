import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction, internalMutation } from './_generated/server'
import { VCPU_CHOICES } from './lib/cloudRules'
import { logActivity } from './model/activity/activity'
import { takeAnswer, takeSight, vCallKind, vOutcome } from './model/cloudMachines/answers'
import { checkAllClouds, checkCloud } from './model/cloudMachines/checking'
import {
  addCloudMachine,
  cloudSettings,
  deleteCloud,
  requireCloud,
  requireKept,
  stopCloud,
} from './model/cloudMachines/managing'
import { askProvider, sessionEnd, vBox } from './model/cloudMachines/provider'
import { wakeMachine } from './model/cloudMachines/states'
import { teamMutation, teamQuery } from './model/functions'
import { makeCodeFor } from './model/machines/pairingCodes'
import { getRow } from './model/rows'

const machineId = v.id('machines')
const cloudId = v.id('cloudMachines')

export const settings = teamQuery({
  scope: 'zozu.read',
  only: 'admins',
  description: 'Whether cloud machines can be added, and the stops and deletes that their provider has not confirmed.',
  args: {},
  handler: (ctx) => cloudSettings(ctx, ctx.caller.teamId),
})

export const create = teamMutation({
  scope: 'machines.manage',
  only: 'admins',
  description: 'Add a team machine that the room runs at its provider. It costs money while it runs.',
  args: { name: v.string(), vcpus: v.number() },
  help: { vcpus: `One of ${VCPU_CHOICES.join(', ')}, with 2 GB of memory each.` },
  handler: (ctx, args) => addCloudMachine(ctx, ctx.caller, args),
})

export const start = teamMutation({
  scope: 'machines.manage',
  description: 'Start a stopped cloud machine. A run or a new profile there starts it too.',
  args: { machineId },
  handler: async (ctx, args) => {
    const { machine, cloud } = await requireCloud(ctx, ctx.caller, args.machineId)
    requireKept(cloud)
    await wakeMachine(ctx, machine, 'member')
  },
})

export const stop = teamMutation({
  scope: 'machines.manage',
  only: 'admins',
  description: 'Stop a cloud machine now. Its work ends; its disk, settings and profiles stay.',
  args: { machineId },
  handler: async (ctx, args) => {
    const { cloud } = await requireCloud(ctx, ctx.caller, args.machineId)
    requireKept(cloud)
    await stopCloud(ctx, cloud, 'admin')
  },
})

export const remove = teamMutation({
  scope: 'machines.manage',
  only: 'admins',
  description: 'Delete a cloud machine for good, with its disk and profiles.',
  args: { machineId },
  handler: async (ctx, args) => {
    const { cloud } = await requireCloud(ctx, ctx.caller, args.machineId)
    if (cloud.state !== 'deleting') await logActivity(ctx, ctx.caller, 'machine.unlinked', args.machineId)
    await deleteCloud(ctx, cloud)
  },
})

export const checkAll = internalMutation({ args: {}, handler: checkAllClouds })

export const check = internalMutation({
  args: { cloudId },
  handler: async (ctx, args): Promise<void> => checkCloud(ctx, await getRow(ctx, args.cloudId)),
})

export const callProvider = internalAction({
  args: { cloudId, callId: v.string(), kind: vCallKind, box: vBox },
  handler: async (ctx, { box, ...call }): Promise<void> => {
    // Made here, since a scheduled function's arguments are stored in the clear.
    const makeCode = () => ctx.runMutation(internal.cloudMachines.makeCode, { cloudId: call.cloudId })
    const outcome = await askProvider(call.kind, box, makeCode)
    await ctx.runMutation(internal.cloudMachines.keepAnswer, { ...call, outcome })
  },
})

export const makeCode = internalMutation({
  args: { cloudId },
  handler: async (ctx, args): Promise<string> =>
    makeCodeFor(ctx, await getRow(ctx, (await getRow(ctx, args.cloudId)).machineId)),
})

export const keepAnswer = internalMutation({
  args: { cloudId, callId: v.string(), kind: vCallKind, outcome: vOutcome },
  handler: async (ctx, { cloudId, callId, kind, outcome }): Promise<void> =>
    takeAnswer(ctx, await getRow(ctx, cloudId), callId, kind, outcome),
})

export const lookAtBox = internalAction({
  args: { cloudId, runningSince: v.number(), resourceName: v.string(), prolong: v.boolean() },
  handler: async (ctx, { resourceName, prolong, ...sight }): Promise<void> => {
    const sessionEndsAt = await sessionEnd(resourceName, prolong)
    await ctx.runMutation(internal.cloudMachines.keepSight, { ...sight, sessionEndsAt })
  },
})

export const keepSight = internalMutation({
  args: { cloudId, runningSince: v.number(), sessionEndsAt: v.optional(v.number()) },
  handler: async (ctx, { cloudId, runningSince, sessionEndsAt }): Promise<void> => {
    const cloud = await getRow(ctx, cloudId)
    if (cloud.runningSince === runningSince) await takeSight(ctx, cloud, sessionEndsAt)
  },
})
