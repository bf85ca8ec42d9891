import { oneOf, vAccess, vActorRef, vRuntimeMode, vThreadItem } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { vAttachment } from '../messages/tables'

const runId = v.id('runs')
const memberId = v.id('members')
const error = v.optional(v.string())

export const threadsTables = {
  // Driver, starter, state and T3 Code's id stand on the run.
  threads: defineTable({
    runId,
    machineId: v.id('machines'),
    /** The number of its start in the bridge's inbox. Absent for a thread that was found on the machine. */
    startSeq: v.optional(v.number()),
    /** Until its first state is reported. It stays after the end of a run whose start nobody ever confirmed. */
    starting: v.optional(v.boolean()),
    /** Its starter named it, so T3 Code's title doesn't count. */
    hasOwnTitle: v.optional(v.boolean()),
    /** Its machine closed it: T3 Code archived or deleted it, or it is shared no longer. */
    closed: v.optional(v.boolean()),
    /** Someone has it open. */
    watched: v.optional(v.boolean()),
    access: vAccess,
    loweredFrom: v.optional(vAccess),
    driverBefore: v.optional(memberId),
    mode: vRuntimeMode,
    modes: v.optional(v.array(vRuntimeMode)),
    modeSetBy: v.optional(memberId),
    modeSetAt: v.optional(v.number()),
    modeLoweredFrom: v.optional(vRuntimeMode),
    /** Without `by` the room itself asked, for the machine's cap. */
    modePending: v.optional(v.object({ mode: vRuntimeMode, by: v.optional(memberId), at: v.number() })),
    modeOverCap: v.optional(v.boolean()),
    /** Items before this order aren't shown: between them and the rest some may be missing. */
    wholeFrom: v.optional(v.number()),
    lastTurn: v.optional(v.number()),
    /** Its run has ended, and the newest item is of its last turn. */
    lastTurnKnown: v.optional(v.boolean()),
    /** When its conversation goes, after its run's end. */
    forgetAt: v.optional(v.number()),
    older: v.boolean(),
    history: v.optional(
      v.object({ status: oneOf('loading', 'done', 'failed'), requestId: v.string(), at: v.number(), error }),
    ),
  })
    .index('by_run', ['runId'])
    .index('by_machine_watched', ['machineId', 'watched'])
    .index('by_forgetAt', ['forgetAt']),

  // What its bridge was asked, until it has started. Apart from the thread, since a prompt may be long.
  threadStarts: defineTable({
    runId,
    startedBy: vActorRef,
    accountable: v.optional(vActorRef),
    cwd: v.optional(v.string()),
    prompt: v.optional(v.string()),
    runtimeMode: v.optional(vRuntimeMode),
    /** A second bridge was asked: a third isn't. */
    isRepeated: v.optional(v.boolean()),
  }).index('by_run', ['runId']),

  threadItems: defineTable({ runId, order: v.number(), itemId: v.string(), item: vThreadItem })
    .index('by_run_order', ['runId', 'order', 'itemId'])
    .index('by_run_item', ['runId', 'itemId']),

  threadMessages: defineTable({
    runId,
    at: v.number(),
    by: memberId,
    text: v.string(),
    suggestedBy: v.optional(memberId),
    attachments: v.optional(v.array(vAttachment)),
    status: oneOf('queued', 'sent', 'failed'),
    error,
    /** Its number in the bridge's inbox, until the bridge has said what became of it. */
    seq: v.optional(v.number()),
    /** Until it has arrived, or its writer has put away that it didn't. */
    pending: v.optional(v.boolean()),
  })
    .index('by_run', ['runId'])
    .index('by_run_seq', ['runId', 'seq'])
    .index('by_run_pending', ['runId', 'pending', 'by']),

  threadDiffs: defineTable({
    runId,
    turn: v.number(),
    requestId: v.string(),
    status: oneOf('loading', 'ready', 'failed'),
    diff: v.optional(v.string()),
    cut: v.optional(v.boolean()),
    error,
  })
    .index('by_run_turn', ['runId', 'turn'])
    .index('by_run_request', ['runId', 'requestId']),
}
