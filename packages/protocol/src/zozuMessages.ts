import { type Infer, type Validator, v } from 'convex/values'
import { isRecord } from './isRecord'
import { vAccess, vActorRef, vAnswers, vRunSource, vRuntimeMode, vZozuFile } from './records'
import { fits, fitsLoosely, message, oneOf, PROTOCOL_VERSION } from './shapes'
import { vSpaceAction } from './spaceRecords'

const text = v.string()
const optionalText = v.optional(v.string())
const optionalFlag = v.optional(v.boolean())
const optionalActor = v.optional(vActorRef)

/** Everything that the room says to a bridge. */
export const vZozuMessage = zozuMessages(vAccess, vRuntimeMode)
export type ZozuMessage = Infer<typeof vZozuMessage>
export type ZozuMessageOf<Type extends ZozuMessage['type']> = Extract<ZozuMessage, { type: Type }>

/**
 * A room message as the bridge has read it. Levels and modes are still any text: what follows from one that is off
 * its scale depends on the message, so its handler checks it.
 */
const vReceivedMessage = zozuMessages(text, text)
export type ReceivedMessage = Infer<typeof vReceivedMessage>
export type Received<Type extends ReceivedMessage['type']> = Extract<ReceivedMessage, { type: Type }>

export function isZozuMessage(value: unknown): value is ZozuMessage {
  return fits(vZozuMessage, value)
}

/** The bridge's reader: nothing for a type that it doesn't know, an error for a message that it can't act on. */
export function readZozuMessage(value: unknown): ReceivedMessage | undefined {
  if (!isRecord(value) || value.v !== PROTOCOL_VERSION) throw new Error('Unsupported bridge protocol version')
  const shape = vReceivedMessage.members.find((member) => member.fields.type.value === value.type)
  if (!shape) return undefined
  if (fitsLoosely(shape, value)) return value
  throw new Error(`Invalid ${value.type} message`)
}

function zozuMessages<Level extends string, Mode extends string>(
  access: Validator<Level, 'required', string>,
  runtimeMode: Validator<Mode, 'required', string>,
) {
  return v.union(
    message('zozu_features', { features: v.array(text) }),
    message('stop_sharing', {}),
    message('resume_sharing', {}),
    message('unlink', {}),
    message('create_profile', { profileId: text, person: vActorRef, expiresAt: v.number() }),
    message('delete_profile', { profileId: text }),

    message('start_terminal', {
      terminalId: text,
      startedBy: vActorRef,
      /** When an agent starts the terminal: the member who answers for it. */
      accountable: optionalActor,
      /** Only the room's opinion. The bridge counts its slots itself. */
      usesSlot: v.boolean(),
      access,
      profileId: optionalText,
      harness: optionalText,
      command: optionalText,
      cwd: optionalText,
      noColor: optionalFlag,
      inVud: optionalFlag,
      title: optionalText,
    }),
    message('share_vud_tab', { terminalId: text, tabRef: text, sharedBy: vActorRef, access }),
    message('terminal_linked', { localRef: text, terminalId: text }),
    message('input', { terminalId: text, from: vActorRef, data: text, reply: optionalFlag }),
    message('resize_terminal', { terminalId: text, from: vActorRef, cols: v.number(), rows: v.number() }),
    message('driver_changed', { terminalId: text, driver: optionalActor }),
    message('change_access', { terminalId: text, access }),
    message('stop_terminal', { terminalId: text }),
    message('answer_prompt', {
      source: vRunSource,
      from: vActorRef,
      promptId: text,
      answer: oneOf('allow', 'deny'),
      requestId: optionalText,
    }),
    message('run_messages_waiting', { source: vRunSource }),

    message('start_thread', {
      runId: text,
      harness: text,
      startedBy: vActorRef,
      accountable: optionalActor,
      repo: optionalText,
      cwd: optionalText,
      prompt: optionalText,
      access: v.optional(access),
      runtimeMode: v.optional(runtimeMode),
    }),
    message('stop_thread', { threadRef: text, requestId: optionalText }),
    message('change_thread_access', { threadRef: text, access }),
    message('thread_driver_changed', { threadRef: text, driver: optionalActor, starterId: optionalText }),
    message('set_thread_mode', { threadRef: text, from: vActorRef, runtimeMode }),
    message('send_thread_message', {
      threadRef: text,
      messageId: text,
      from: vActorRef,
      text,
      attachments: v.optional(v.array(vZozuFile)),
    }),
    message('interrupt_thread', { threadRef: text, from: vActorRef }),
    message('answer_question', { threadRef: text, from: vActorRef, promptId: text, answers: vAnswers }),
    message('watch_thread', { threadRef: text }),
    message('unwatch_thread', { threadRef: text }),
    message('thread_history', { threadRef: text, requestId: text, beforeItemId: text }),
    message('thread_diff_request', { threadRef: text, requestId: text, turn: v.number() }),

    message('share_space', { spaceId: text, spaceRef: text, sharedBy: vActorRef, access }),
    message('unshare_space', { spaceId: text }),
    message('change_space_access', { spaceId: text, access }),
    message('space_driver_changed', { spaceId: text, driver: optionalActor }),
    message('open_space_view', { spaceId: text, viewId: text, viewer: vActorRef, interactive: v.boolean() }),
    message('close_space_view', { spaceId: text, viewId: text }),
    message('space_action', { spaceId: text, actionId: text, from: vActorRef, action: vSpaceAction }),
  )
}
