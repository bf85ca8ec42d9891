import { oneOf, vAccess, vFoundSpace, vSpaceAction, vSpacePower } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'

const machineId = v.id('machines')
const memberId = v.id('members')
const spaceId = v.id('spaces')

export const spacesTables = {
  spaces: defineTable({
    teamId: v.id('teams'),
    machineId,
    runId: v.id('runs'),
    spaceRef: v.string(),
    name: v.string(),
    os: v.optional(v.string()),
    kind: v.optional(v.string()),
    status: oneOf('starting', 'live', 'failed', 'ended'),
    power: vSpacePower,
    access: vAccess,
    loweredFrom: v.optional(vAccess),
    sharedBy: memberId,
    driver: v.optional(memberId),
    driverBefore: v.optional(memberId),
    /** Where its bridge serves views, in the order to try. */
    gateway: v.array(v.string()),
    failReason: v.optional(v.string()),
    endedAt: v.optional(v.number()),
  }).index('by_machine_ended', ['machineId', 'endedAt']),

  spacesFound: defineTable({ machineId, spaces: v.array(vFoundSpace) }).index('by_machine', ['machineId']),

  // A new grant is a new row, so a late report about the one before finds nothing.
  spaceViews: defineTable({
    spaceId,
    memberId,
    interactive: v.boolean(),
    status: oneOf('opening', 'ready', 'failed', 'closed'),
    path: v.optional(v.string()),
    ticket: v.optional(v.string()),
    failReason: v.optional(v.string()),
    closedReason: v.optional(v.string()),
  })
    .index('by_space_member', ['spaceId', 'memberId'])
    .index('by_member', ['memberId']),

  spaceActions: defineTable({
    spaceId,
    by: memberId,
    action: vSpaceAction,
    at: v.number(),
    status: oneOf('pending', 'done', 'failed'),
    error: v.optional(v.string()),
    screenshot: v.optional(
      v.object({
        storageId: v.id('_storage'),
        format: oneOf('jpeg', 'png'),
        width: v.number(),
        height: v.number(),
        screenshotId: v.optional(v.string()),
      }),
    ),
  })
    .index('by_space', ['spaceId'])
    .index('by_space_status', ['spaceId', 'status']),
}
