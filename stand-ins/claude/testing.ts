import { type Output, type StartOptions, standInLog, startStandIn } from '../testing'

export type ClaudeEntry = { sessionId: string; at: number } & (
  | { type: 'started'; pid: number }
  | { type: 'idle' | 'worked' | 'waiting' | 'interrupted' }
  | { type: 'prompt' | 'said'; text: string }
  | ({ type: 'hook'; event: string; command: string } & Output)
  | { type: 'heard'; how: 'context' | 'wake' | 'feedback'; event: string; text: string }
  | ({ type: 'ran'; command: string } & Output)
  | { type: 'tool'; name: string; isError: boolean; text: string }
  | { type: 'asking'; command: string }
  | { type: 'decision'; command: string; behavior: 'allow' | 'deny' }
  | { type: 'turn'; hasFailed: boolean }
  | { type: 'ended'; code: number }
)

export type Claude = ReturnType<typeof startClaude>

/** Reads the file that `CLAUDE_STAND_IN_LOG` names, whoever started the session. */
export function claudeLog(path: string) {
  return standInLog<ClaudeEntry>(path)
}

export function startClaude(options: StartOptions) {
  return startStandIn<ClaudeEntry>('claude', options)
}
