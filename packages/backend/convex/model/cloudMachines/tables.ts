import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { vCloudMachine } from '../../lib/cloudRules'

export const cloudMachinesTables = {
  cloudMachines: defineTable({
    ...vCloudMachine.fields,
    teamId: v.id('teams'),
    machineId: v.id('machines'),
    /** Failed tries of the stop or delete that is wanted since `wantedSince`. */
    attempts: v.number(),
    wantedSince: v.optional(v.number()),
    /** From when the provider is to be asked for what the state needs. */
    dueAt: v.optional(v.number()),
    /** The one call to the provider that is under way. It counts as lost at `lapsesAt`. */
    call: v.optional(v.object({ id: v.string(), lapsesAt: v.number() })),
    /** Whether the last check found live work. */
    hadWork: v.optional(v.boolean()),
  })
    .index('by_team_state', ['teamId', 'state'])
    .index('by_state', ['state', 'stopFailed']),
}
