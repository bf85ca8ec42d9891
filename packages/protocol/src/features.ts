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
  'terminal_watched',
  'run_messages_changed',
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
  'terminal_watched',
  'bridge_home',
] as const
export type RoomFeature = (typeof ROOM_FEATURES)[number]

/** Asked for its inbox after this number, which no message has, the room names its features: for before the registration. */
export const AFTER_ALL_MESSAGES = Number.MAX_SAFE_INTEGER

/** The one room feature that comes in `zozu_features` instead. */
export const VUD_FEATURE = 'vud'
