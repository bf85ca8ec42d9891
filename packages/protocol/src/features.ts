import type { BridgeMessage } from './bridgeMessages'

// The protocol stays at version 1 while both sides grow: what came later is sent only to a peer that named it.

/** What a bridge may name in `bridge_features`. */
export const BRIDGE_FEATURES = [
  'thread_driver',
  'thread_view',
  'thread_messages',
  'thread_questions',
  'thread_closed',
  'run_messages',
  'thread_run_messages',
  'thread_modes',
  'thread_attachments',
  'run_message_files',
  'thread_stop_confirmation',
  'thread_approval_confirmation',
] as const
export type BridgeFeature = (typeof BRIDGE_FEATURES)[number]

/** What the room names in its answer to `bridge:send`. */
export const ROOM_FEATURES = [
  'bridge_features',
  'thread_access',
  't3_status',
  'thread_view',
  'thread_messages',
  'thread_questions',
  'thread_closed',
  'thread_stop_confirmation',
  'thread_approval_confirmation',
  'run_messages',
  'thread_run_messages',
  'run_say',
  'run_say_files',
  'run_message_files',
  'thread_modes',
  'tools_changed',
] as const
export type RoomFeature = (typeof ROOM_FEATURES)[number]

/** The one room feature that comes in `zozu_features` instead. */
export const VUD_FEATURE = 'vud'

/** Messages that a room without the feature would refuse, and a refusal ends the bridge. */
export const NEEDS_FEATURE: Readonly<Partial<Record<BridgeMessage['type'], RoomFeature>>> = {
  bridge_features: 'bridge_features',
  thread_access: 'thread_access',
  t3_status: 't3_status',
  thread_items: 'thread_view',
  thread_history_page: 'thread_view',
  thread_diff: 'thread_view',
  thread_message_result: 'thread_messages',
  thread_stop_result: 'thread_stop_confirmation',
  thread_approval_result: 'thread_approval_confirmation',
  thread_closed: 'thread_closed',
  run_message_result: 'run_messages',
  run_hearing: 'run_messages',
  tools_changed: 'tools_changed',
}
