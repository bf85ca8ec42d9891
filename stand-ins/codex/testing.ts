import { type Output, type StartOptions, startStandIn } from '../testing'

export type CodexEntry = { at: number } & (
  | { type: 'started'; threadId: string }
  | { type: 'waiting' | 'turn' }
  | ({ type: 'ran'; command: string } & Output)
  | { type: 'heard'; how: 'steer' | 'queue'; text: string }
  | { type: 'refused'; how: 'steer' | 'queue' }
)

export function startCodex(options: StartOptions) {
  return startStandIn<CodexEntry>('codex', options)
}
