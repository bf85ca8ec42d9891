import { randomUUID } from 'node:crypto'
import type { Prompt, Received } from '@varlo/protocol'
import type { BridgeTerminal } from './terminal'

type Answer = 'allow' | 'deny'

export type PendingApproval = { promptId: string; resolve(answer: Answer): void }

/** Asks in the room. An approval is denied when its asker gives up (`signal`) or the terminal is no longer shared. */
export function askDriver(terminal: BridgeTerminal, prompt: Prompt, signal: AbortSignal): Promise<Answer> {
  return new Promise((answerHook) => {
    const pending = new AbortController()
    const resolve = (answer: Answer) => {
      pending.abort()
      terminal.approval = undefined
      terminal.report({ state: answer === 'allow' ? 'working' : 'unknown' })
      answerHook(answer)
    }
    if (signal.aborted) return resolve('deny')
    for (const end of [signal, terminal.whileShared]) {
      end.addEventListener('abort', () => resolve('deny'), { signal: pending.signal })
    }
    const promptId = randomUUID()
    terminal.approval = { promptId, resolve }
    terminal.report({ state: 'waiting', prompt: { ...prompt, promptId } })
  })
}

export function cancelHook(terminal: BridgeTerminal): void {
  terminal.approval?.resolve('deny')
}

/** Gives the reason when the answer fits no open approval. */
export function answerApproval({ approval }: BridgeTerminal, { promptId, answer }: Received<'answer_prompt'>) {
  if (!approval) return 'no_pending_approval'
  if (approval.promptId !== promptId) return 'stale_prompt'
  approval.resolve(answer)
  return undefined
}
