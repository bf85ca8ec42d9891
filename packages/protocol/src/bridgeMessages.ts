import { type Infer, v } from 'convex/values'
import {
  vAccess,
  vMachineLimits,
  vPrompt,
  vReportedRunState,
  vRunHearing,
  vRunMessageHow,
  vRunSource,
  vRuntimeMode,
  vT3PairingState,
  vThreadApprovalResultStatus,
} from './records'
import { fits, message, oneOf } from './shapes'
import { vFoundSpace, vSpacePower, vSpaceScreenshot } from './spaceRecords'
import { vThreadItem } from './threadItems'
import { vVudTab } from './vudRecords'

const text = v.string()
const optionalText = v.optional(v.string())

const machineMessages = [
  message('register_machine', {
    hostname: text,
    os: text,
    bridgeVersion: text,
    tools: v.array(text),
    limits: vMachineLimits,
    afterSeq: v.optional(v.number()),
  }),
  message('limits_changed', { limits: vMachineLimits }),
  message('tools_changed', { tools: v.array(text) }),
  message('bridge_features', { features: v.array(text) }),
  message('t3_status', {
    state: vT3PairingState,
    expiresAt: v.optional(v.number()),
    reason: v.optional(oneOf('expired', 'refused')),
    environmentId: optionalText,
  }),
  message('profile_created', { profileId: text, expiresAt: v.number() }),
  message('profile_expired', { profileId: text }),
]

// Reasons are plain texts here: a newer bridge may know more of them than the room does.
const terminalMessages = [
  message('terminal_started', {
    /** Absent for a terminal shared from the computer itself: the room answers with `terminal_linked`. */
    terminalId: optionalText,
    localRef: text,
    title: text,
    tool: text,
    cwd: optionalText,
    repo: optionalText,
    access: vAccess,
    vud: v.optional(v.object({ sessionRef: text, tabRef: text })),
  }),
  message('terminal_start_failed', { terminalId: text, reason: text }),
  message('terminal_output', { terminalId: text, seq: v.number(), data: text }),
  message('terminal_access', { terminalId: text, access: vAccess }),
  message('input_rejected', { terminalId: text, memberId: text, reason: text, runtimeMode: v.optional(vRuntimeMode) }),
  message('terminal_ended', {
    terminalId: text,
    exitCode: v.optional(v.number()),
    signal: v.optional(v.number()),
    reason: v.optional(oneOf('exited', 'stopped', 'bridge_stopped')),
  }),
  message('terminal_size', { terminalId: text, cols: v.number(), rows: v.number() }),
  message('vud_found', { running: v.boolean(), tabs: v.array(vVudTab), otherTabs: v.number() }),
]

const runMessages = [
  message('run_state_changed', {
    source: vRunSource,
    state: vReportedRunState,
    prompt: v.optional(vPrompt),
    fromThreadSnapshot: v.optional(v.literal(true)),
    harness: optionalText,
    repo: optionalText,
    title: optionalText,
  }),
  message('run_message_result', {
    claimId: text,
    deliveryIds: v.array(text),
    status: oneOf('delivered', 'released', 'unsure'),
    how: v.optional(vRunMessageHow),
  }),
  message('run_hearing', { source: vRunSource, hearing: vRunHearing }),
]

const threadMessages = [
  message('thread_bound', { runId: text, threadRef: text }),
  message('thread_start_failed', { runId: text, reason: text, detail: optionalText }),
  message('thread_access', { threadRef: text, access: vAccess }),
  message('thread_mode', { threadRef: text, runtimeMode: vRuntimeMode, modes: v.optional(v.array(vRuntimeMode)) }),
  message('thread_items', {
    threadRef: text,
    items: v.array(vThreadItem),
    removed: v.optional(v.array(text)),
    reset: v.optional(v.boolean()),
    older: v.optional(v.boolean()),
  }),
  message('thread_history_page', {
    threadRef: text,
    requestId: text,
    items: v.array(vThreadItem),
    older: v.boolean(),
    error: optionalText,
  }),
  message('thread_diff', {
    threadRef: text,
    requestId: text,
    diff: optionalText,
    cut: v.optional(v.boolean()),
    error: optionalText,
  }),
  message('thread_message_result', {
    threadRef: text,
    messageId: text,
    status: oneOf('sent', 'queued', 'failed'),
    error: optionalText,
  }),
  message('thread_stop_result', {
    threadRef: text,
    requestId: text,
    status: oneOf('accepted', 'stopped', 'refused', 'unavailable'),
  }),
  message('thread_approval_result', {
    threadRef: text,
    promptId: text,
    requestId: text,
    status: vThreadApprovalResultStatus,
  }),
  message('thread_closed', { threadRef: text }),
]

const spaceMessages = [
  message('spaces_found', { spaces: v.array(vFoundSpace) }),
  message('space_shared', { spaceId: text, access: vAccess, gateway: v.array(text) }),
  message('space_share_failed', { spaceId: text, reason: text }),
  message('space_access', { spaceId: text, access: vAccess }),
  message('space_ended', { spaceId: text, reason: oneOf('stopped', 'gone', 'bridge_stopped') }),
  message('space_view_ready', {
    spaceId: text,
    viewId: text,
    path: text,
    ticket: text,
    expiresAt: v.number(),
    interactive: v.boolean(),
  }),
  message('space_view_renewed', { spaceId: text, viewId: text, expiresAt: v.number() }),
  message('space_view_failed', { spaceId: text, viewId: text, reason: text }),
  message('space_action_result', {
    spaceId: text,
    actionId: text,
    ok: v.boolean(),
    error: optionalText,
    screenshot: v.optional(vSpaceScreenshot),
  }),
  message('space_power', { spaceId: text, state: vSpacePower }),
  message('space_rejected', { spaceId: text, memberId: text, reason: text }),
]

/** Everything that a bridge says to the room. */
export const vBridgeMessage = v.union(
  ...machineMessages,
  ...terminalMessages,
  ...runMessages,
  ...threadMessages,
  ...spaceMessages,
)
export type BridgeMessage = Infer<typeof vBridgeMessage>
export type BridgeMessageOf<Type extends BridgeMessage['type']> = Extract<BridgeMessage, { type: Type }>

export function isBridgeMessage(value: unknown): value is BridgeMessage {
  return fits(vBridgeMessage, value)
}
