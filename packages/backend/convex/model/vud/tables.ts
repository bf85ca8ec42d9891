import { vVudTab } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const vudTables = {
  // It changes with every tab's title, so it stands apart from the machine.
  vudFound: defineTable({
    machineId: v.id('machines'),
    running: v.boolean(),
    tabs: v.array(vVudTab),
    otherTabs: v.number(),
  }).index('by_machine', ['machineId']),
}
