import { type Output, type StartOptions, startStandIn } from '../testing'

export type CodexEntry = { at: number } & (
  | { type: 'launched'; args: string[]; pid: number }
  | { type: 'started'; threadId: string }
  | { type: 'typed'; line: string }
  | { type: 'waiting' | 'turn' }
  | ({ type: 'ran'; command: string; context?: string } & Output)
  | { type: 'taken'; how: 'steer' | 'start' }
  | { type: 'heard'; how: 'steer' | 'start'; text: string; threadId: string }
  | { type: 'asking'; command: string }
  | { type: 'decision'; command: string; behavior: 'allow' | 'deny' }
)

export function startCodex(options: StartOptions) {
  return startStandIn<CodexEntry>('codex', options)
}
