import { isRecord, type ZozuMessage } from '@varlo/protocol'

const STARTS_OR_TYPES = new Set<unknown>([
  'start_terminal',
  'input',
  'answer_prompt',
  'share_vud_tab',
  'start_thread',
  'send_thread_message',
  'answer_question',
  'share_space',
  'space_action',
] satisfies ZozuMessage['type'][])

/** Whether a crash had better lose this message than repeat it. The room fails a lost start at the next registration. */
export function actsAtMostOnce(message: unknown): boolean {
  return isRecord(message) && STARTS_OR_TYPES.has(message.type)
}
