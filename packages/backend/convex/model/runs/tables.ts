import {
  oneOf,
  vAccess,
  vPrompt,
  vReportedRunState,
  vRunHearing,
  vRunMessageHow,
  vRuntimeMode,
  vThreadApprovalResultStatus,
} from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { vGrantId } from '../agents/tables'

const memberId = v.id('members')
const runId = v.id('runs')

/** What can take a member's part in some of the team's work away. */
export const vLoss = oneOf('team', 'conversation', 'runs.start', 'terminals.drive', 'spaces.drive')
export type Loss = Infer<typeof vLoss>

export const vHears = oneOf('anyone', 'driver')
export const vApprovalAnswer = oneOf('allow', 'deny')

/** How a run is started on a machine, now or from a task's queue. */
export const vMachineStart = v.object({
  machineId: v.id('machines'),
  harness: v.string(),
  via: v.optional(oneOf('terminal', 'thread', 'vud')),
  repo: v.optional(v.string()),
  cwd: v.optional(v.string()),
  access: v.optional(vAccess),
  runtimeMode: v.optional(vRuntimeMode),
  profileId: v.optional(v.id('profiles')),
  command: v.optional(v.string()),
  prompt: v.optional(v.string()),
})
export type MachineStart = Infer<typeof vMachineStart>

// What the roster needs of a run, under the names that `runs` has.
export const vRosterRun = v.object({
  runId: v.id('runs'),
  teamId: v.optional(v.id('teams')),
  harness: v.string(),
  state: vReportedRunState,
  taskId: v.optional(v.id('tasks')),
  title: v.optional(v.string()),
  taskChannelId: v.optional(v.id('channels')),
  place: v.optional(v.object({ channelId: v.id('channels') })),
  startedBy: v.optional(memberId),
  driver: v.optional(memberId),
  givenTo: v.optional(memberId),
  terminalId: v.optional(v.id('terminals')),
  threadRef: v.optional(v.string()),
  spaceId: v.optional(v.id('spaces')),
  joined: v.optional(v.boolean()),
  open: v.optional(v.boolean()),
})
export type RosterRun = Infer<typeof vRosterRun>

export const runsTables = {
  // One a team, with its going runs: every window reads them at each change of one.
  rosterRuns: defineTable({ teamId: v.id('teams'), runs: v.array(vRosterRun) }).index('by_team', ['teamId']),

  unfiledCounts: defineTable({
    teamId: v.id('teams'),
    seenByAll: v.number(),
    /** Whose each of those is that joined and isn't open: nobody else sees it. */
    joined: v.array(memberId),
  }).index('by_team', ['teamId']),

  // Every Inbox reads these: nothing that ticks may stand here.
  runs: defineTable({
    /** Absent for a session that joined in no team. */
    teamId: v.optional(v.id('teams')),
    taskId: v.optional(v.id('tasks')),
    /** The conversation of its task, when that is a private one. */
    taskChannelId: v.optional(v.id('channels')),
    title: v.optional(v.string()),
    label: v.string(),
    harness: v.string(),
    state: vReportedRunState,
    /** No two runs of a team share one, so a cursor of time misses no change. */
    stateChangedAt: v.number(),
    startedAt: v.number(),
    /** `done`, `failed` and `stopped` alone end a turn; this ends the run. */
    endedAt: v.optional(v.number()),
    prompt: v.optional(vPrompt),
    lastAnswer: v.optional(
      v.object({ at: v.number(), by: memberId, answer: vApprovalAnswer, action: v.optional(v.string()) }),
    ),
    /** What became of the last answer to an approval, where the bridge tells. */
    approvalAttempt: v.optional(
      v.object({
        promptId: v.string(),
        requestId: v.string(),
        status: v.union(v.literal('pending'), vThreadApprovalResultStatus),
      }),
    ),
    /** Its time is 0 once the bridge has refused it: as one that was given long ago, and never arrived. */
    questionAnswer: v.optional(v.object({ promptId: v.string(), at: v.number() })),
    /** Of a thread. `unverified`: it was closed here without its machine's word. */
    stopConfirmation: v.optional(oneOf('pending', 'unverified')),
    stopRequestId: v.optional(v.string()),
    stopFailure: v.optional(oneOf('refused', 'unavailable', 'not_confirmed')),
    startedBy: v.optional(memberId),
    /** The key with which an agent started it. */
    madeWith: v.optional(vGrantId),
    driver: v.optional(memberId),
    /** Its driver, once they have taken, asked for or used the control. */
    acceptedBy: v.optional(memberId),
    /** Set for what was shared from a team's machine itself: it speaks as the machine, whoever drives it. */
    voice: v.optional(memberId),
    machineId: v.optional(v.id('machines')),
    repo: v.optional(v.string()),
    /** Where its terminal was opened, as its bridge writes it. */
    folder: v.optional(v.string()),
    terminalId: v.optional(v.id('terminals')),
    /** T3 Code's id of its thread; until the bridge has told that, the run's own id. */
    threadRef: v.optional(v.string()),
    spaceId: v.optional(v.id('spaces')),
    joined: v.optional(v.boolean()),
    open: v.optional(v.boolean()),
    /** The outside agent that works on it. */
    givenTo: v.optional(memberId),
    /** The chat that it came from. */
    place: v.optional(v.object({ channelId: v.id('channels'), messageId: v.optional(v.id('messages')) })),
    hearing: v.union(vRunHearing, v.literal('unknown')),
    hears: vHears,
    failReason: v.optional(v.string()),
    /** It was at work when its computer's bridge closed, as it does with the app. */
    stoppedWithBridge: v.optional(v.boolean()),
    /** Its task was taken out of the queue before it began. */
    unqueued: v.optional(v.boolean()),
    settledAt: v.optional(v.number()),
  })
    .index('by_team_changed', ['teamId', 'stateChangedAt'])
    .index('by_driver_changed', ['driver', 'stateChangedAt'])
    .index('by_starter_changed', ['startedBy', 'stateChangedAt'])
    .index('by_given_changed', ['givenTo', 'stateChangedAt'])
    .index('by_team_ended', ['teamId', 'endedAt'])
    .index('by_team_ended_label', ['teamId', 'endedAt', 'label'])
    .index('by_team_task_ended', ['teamId', 'taskId', 'endedAt'])
    .index('by_task', ['taskId'])
    .index('by_machine_ended', ['machineId', 'endedAt'])
    .index('by_machine_thread', ['machineId', 'threadRef'])
    .index('by_place', ['place.channelId', 'state']),

  givenMessages: defineTable({
    runId,
    kind: oneOf('prompt', 'reply', 'report'),
    text: v.string(),
    at: v.number(),
    from: memberId,
    /** By which the agent hears it, until the run ends. */
    alert: v.optional(v.object({ memberId, seq: v.number() })),
  })
    .index('by_run_kind', ['runId', 'kind'])
    .index('by_alert_seq', ['alert.memberId', 'alert.seq'])
    .index('by_alert_at', ['alert.memberId', 'at']),

  runMessages: defineTable({
    runId,
    /** One of these three says what it is: a message, a Pair's message, or a reminder's text. */
    messageId: v.optional(v.id('messages')),
    pairMessageId: v.optional(v.id('pairMessages')),
    text: v.optional(v.string()),
    /** A Pair's message names its own sender. */
    from: v.optional(memberId),
    fromRun: v.optional(runId),
    at: v.number(),
    status: oneOf('waiting', 'claimed', 'delivered', 'failed'),
    /** It stays after a delivery: a thread names its message by it. */
    claimId: v.optional(v.id('runClaims')),
    /** How often it was handed over without a confirmation. */
    handovers: v.number(),
    how: v.optional(vRunMessageHow),
    error: v.optional(oneOf('run_ended', 'driver_changed', 'not_heard', 'deleted', 'unsure', 'visible_outside')),
  })
    .index('by_run', ['runId'])
    .index('by_run_status', ['runId', 'status'])
    .index('by_claim', ['claimId'])
    .index('by_message', ['messageId', 'runId']),

  runClaims: defineTable({
    runId,
    machineId: v.optional(v.id('machines')),
    how: vRunMessageHow,
    claimedAt: v.number(),
    endsAt: v.number(),
  }),
}
