import { isRecord } from '@varlo/protocol/isRecord'
import type { Call } from '../functions/call'

const FLEETING = [
  'bridge:ack',
  'bridge:heartbeat',
  'calls:heartbeat',
  'channels:typing',
  'joined:heartbeat',
  'members:heartbeat',
  'terminals:input',
]

/**
 * What is committed without waiting for the disk: a killed room loses none of it, and a power cut at most a terminal's
 * last moments. Every key and every line of output would wait otherwise.
 */
export function isFleeting({ name, args }: Pick<Call, 'name' | 'args'>): boolean {
  if (name !== 'bridge:send') return FLEETING.includes(name)
  const messages = isRecord(args) && Array.isArray(args.messages) ? args.messages : []
  return messages.length > 0 && messages.every((message) => isRecord(message) && message.type === 'terminal_output')
}
