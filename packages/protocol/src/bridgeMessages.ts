import { type Infer, type PropertyValidators, v } from 'convex/values'
import type { RoomFeature, VUD_FEATURE } from './features'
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
  says('register_machine', 'version_1', {
    hostname: text,
    os: text,
    bridgeVersion: text,
    tools: v.array(text),
    limits: vMachineLimits,
    afterSeq: v.optional(v.number()),
  }),
  /** Comes before the registration. The answer's `heldBy` names another home that is at work with the same link. */
  says('bridge_home', 'bridge_home', {
    /** Tells this computer and folder from others, and nothing about them. */
    home: text,
    hostname: text,
    /** From the answer to an earlier one, unless the bridge has just started. */
    takenAt: v.optional(v.number()),
  }),
  says('limits_changed', 'version_1', { limits: vMachineLimits }),
  says('tools_changed', 'tools_changed', { tools: v.array(text) }),
  says('bridge_features', 'bridge_features', { features: v.array(text) }),
  says('t3_status', 't3_status', {
    state: vT3PairingState,
    expiresAt: v.optional(v.number()),
    reason: v.optional(oneOf('expired', 'refused')),
    environmentId: optionalText,
  }),
  says('profile_created', 'version_1', { profileId: text, expiresAt: v.number() }),
  says('profile_expired', 'version_1', { profileId: text }),
]

// Reasons are plain texts here: a newer bridge may know more of them than the room does.
const terminalMessages = [
  says('terminal_started', 'version_1', {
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
  says('terminal_start_failed', 'version_1', { terminalId: text, reason: text }),
  says('terminal_output', 'version_1', { terminalId: text, seq: v.number(), data: text }),
  says('terminal_access', 'version_1', { terminalId: text, access: vAccess }),
  says('input_rejected', 'version_1', {
    terminalId: text,
    memberId: text,
    reason: text,
    runtimeMode: v.optional(vRuntimeMode),
  }),
  says('terminal_ended', 'version_1', {
    terminalId: text,
    exitCode: v.optional(v.number()),
    signal: v.optional(v.number()),
    reason: v.optional(oneOf('exited', 'stopped', 'bridge_stopped')),
  }),
  says('terminal_size', 'vud', { terminalId: text, cols: v.number(), rows: v.number() }),
  says('vud_found', 'vud', { running: v.boolean(), tabs: v.array(vVudTab), otherTabs: v.number() }),
]

const runMessages = [
  says('run_state_changed', 'version_1', {
    source: vRunSource,
    state: vReportedRunState,
    prompt: v.optional(vPrompt),
    fromThreadSnapshot: v.optional(v.literal(true)),
    harness: optionalText,
    repo: optionalText,
    title: optionalText,
  }),
  says('run_message_result', 'run_messages', {
    claimId: text,
    deliveryIds: v.array(text),
    status: oneOf('delivered', 'released', 'unsure'),
    how: v.optional(vRunMessageHow),
  }),
  says('run_hearing', 'run_messages', { source: vRunSource, hearing: vRunHearing }),
]

const threadMessages = [
  says('thread_bound', 'version_1', { runId: text, threadRef: text }),
  says('thread_start_failed', 'version_1', { runId: text, reason: text, detail: optionalText }),
  says('thread_access', 'thread_access', { threadRef: text, access: vAccess }),
  says('thread_mode', 'version_1', {
    threadRef: text,
    runtimeMode: vRuntimeMode,
    modes: v.optional(v.array(vRuntimeMode)),
  }),
  says('thread_items', 'thread_view', {
    threadRef: text,
    items: v.array(vThreadItem),
    removed: v.optional(v.array(text)),
    reset: v.optional(v.boolean()),
    older: v.optional(v.boolean()),
  }),
  says('thread_history_page', 'thread_view', {
    threadRef: text,
    requestId: text,
    items: v.array(vThreadItem),
    older: v.boolean(),
    error: optionalText,
  }),
  says('thread_diff', 'thread_view', {
    threadRef: text,
    requestId: text,
    diff: optionalText,
    cut: v.optional(v.boolean()),
    error: optionalText,
  }),
  says('thread_message_result', 'thread_messages', {
    threadRef: text,
    messageId: text,
    status: oneOf('sent', 'queued', 'failed'),
    error: optionalText,
  }),
  says('thread_stop_result', 'thread_stop_confirmation', {
    threadRef: text,
    requestId: text,
    status: oneOf('accepted', 'stopped', 'refused', 'unavailable'),
  }),
  says('thread_approval_result', 'thread_approval_confirmation', {
    threadRef: text,
    promptId: text,
    requestId: text,
    status: vThreadApprovalResultStatus,
  }),
  says('thread_closed', 'thread_closed', { threadRef: text }),
]

const spaceMessages = [
  says('spaces_found', 'version_1', { spaces: v.array(vFoundSpace) }),
  says('space_shared', 'version_1', { spaceId: text, access: vAccess, gateway: v.array(text) }),
  says('space_share_failed', 'version_1', { spaceId: text, reason: text }),
  says('space_access', 'version_1', { spaceId: text, access: vAccess }),
  says('space_ended', 'version_1', { spaceId: text, reason: oneOf('stopped', 'gone', 'bridge_stopped') }),
  says('space_view_ready', 'version_1', {
    spaceId: text,
    viewId: text,
    path: text,
    ticket: text,
    expiresAt: v.number(),
    interactive: v.boolean(),
  }),
  says('space_view_renewed', 'version_1', { spaceId: text, viewId: text, expiresAt: v.number() }),
  says('space_view_failed', 'version_1', { spaceId: text, viewId: text, reason: text }),
  says('space_action_result', 'version_1', {
    spaceId: text,
    actionId: text,
    ok: v.boolean(),
    error: optionalText,
    screenshot: v.optional(vSpaceScreenshot),
  }),
  says('space_power', 'version_1', { spaceId: text, state: vSpacePower }),
  says('space_rejected', 'version_1', { spaceId: text, memberId: text, reason: text }),
]

const BRIDGE_MESSAGES = [...machineMessages, ...terminalMessages, ...runMessages, ...threadMessages, ...spaceMessages]

/** Everything that a bridge says to the room. */
export const vBridgeMessage = v.union(...BRIDGE_MESSAGES.map(({ shape }) => shape))
export type BridgeMessage = Infer<typeof vBridgeMessage>
export type BridgeMessageOf<Type extends BridgeMessage['type']> = Extract<BridgeMessage, { type: Type }>

export function isBridgeMessage(value: unknown): value is BridgeMessage {
  return fits(vBridgeMessage, value)
}

/** What a room must have named before it gets this message: it refuses what it doesn't know, which ends the bridge. */
export function neededRoomFeature(type: BridgeMessage['type']): Exclude<Since, 'version_1'> | undefined {
  const since = BRIDGE_MESSAGES.find(({ shape }) => shape.fields.type.value === type)?.since
  return since === 'version_1' ? undefined : since
}

/** Every room knows the messages of version 1. Any later one needs a feature that newer rooms name. */
type Since = 'version_1' | RoomFeature | typeof VUD_FEATURE

function says<const Type extends string, Fields extends PropertyValidators>(type: Type, since: Since, fields: Fields) {
  return { since, shape: message(type, fields) }
}
