import { vAccess } from '@varlo/protocol'
import { v } from 'convex/values'
import { teamMutation, teamQuery } from './model/functions'
import { requireChangeableMachine } from './model/machines/machines'
import { openViewer } from './model/runs/viewer'
import { requireTerminal } from './model/terminals/terminals'
import { showFound } from './model/vud/found'
import { shareTab, unshareTab } from './model/vud/sharing'

const machineId = v.id('machines')

export const found = teamQuery({
  scope: 'machines.manage',
  description: 'The Vud tabs that can be shared from a machine. Only for whoever it belongs to.',
  args: { machineId },
  handler: async (ctx, { machineId }) => {
    await requireChangeableMachine(ctx, ctx.caller, machineId)
    return showFound(ctx, openViewer(ctx, ctx.caller), machineId)
  },
})

export const share = teamMutation({
  scope: 'machines.manage',
  description: 'Share a Vud tab of your machine as a terminal. You are in control of it.',
  args: { machineId, tabRef: v.string(), access: vAccess },
  help: { tabRef: 'From vud.found.' },
  handler: async (ctx, { machineId, ...asked }) => ({
    terminalId: await shareTab(ctx, ctx.caller, await requireChangeableMachine(ctx, ctx.caller, machineId), asked),
  }),
})

export const stopSharing = teamMutation({
  scope: 'terminals.drive',
  description: 'Stop sharing a Vud tab. It stays open in Vud.',
  args: { terminalId: v.id('terminals') },
  handler: async (ctx, { terminalId }) =>
    unshareTab(ctx, ctx.caller, await requireTerminal(ctx, ctx.caller, terminalId)),
})
