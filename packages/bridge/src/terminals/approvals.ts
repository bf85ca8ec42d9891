import { randomUUID } from 'node:crypto'
import type { Prompt, Received } from '@varlo/protocol'
import type { RunUpdate } from '../adapters'

/** `cancelled`: its asker gave up, or the sharing ended. `withdrawn`: the session has moved on without an answer. */
export type ApprovalOutcome = 'allow' | 'deny' | 'cancelled' | 'withdrawn'

export type Approval = {
  prompt: Prompt
  /** Subagents work on when the session's own turn ends. */
  isFromSubagent: boolean
  /** Tells what is asked about from the session's other calls. */
  call?: string
}

type PendingApproval = Approval & { resolve(outcome: ApprovalOutcome): void }

/** What the hooks in one terminal wait for its driver to answer. The room sees the oldest; the others wait their turn. */
export class Approvals {
  private pending: PendingApproval[] = []

  constructor(private readonly terminal: { whileShared: AbortSignal; report(update: RunUpdate): void }) {}

  get isWaiting(): boolean {
    return this.pending.length > 0
  }

  /** When the last one is over, the room still shows it: the caller says what the run does next. */
  ask({ prompt, ...asked }: Approval, signal: AbortSignal): Promise<ApprovalOutcome> {
    if (signal.aborted) return Promise.resolve('cancelled')
    return new Promise((answerHook) => {
      const life = new AbortController()
      const resolve = (outcome: ApprovalOutcome) => {
        life.abort()
        answerHook(outcome)
      }
      const approval = { prompt: { ...prompt, promptId: randomUUID() }, ...asked, resolve }
      for (const end of [signal, this.terminal.whileShared]) {
        end.addEventListener('abort', () => this.end([approval], 'cancelled'), { signal: life.signal })
      }
      if (this.pending.push(approval) === 1) this.showFirst()
    })
  }

  /** Gives the reason when the answer fits no open approval. */
  answer({ promptId, answer }: Received<'answer_prompt'>): string | undefined {
    const [first] = this.pending
    if (!first) return 'no_pending_approval'
    if (first.prompt.promptId !== promptId) return 'stale_prompt'
    this.end([first], answer)
    return undefined
  }

  withdraw(isOver: (approval: Approval) => boolean = () => true): void {
    this.end(this.pending.filter(isOver), 'withdrawn')
  }

  private end(approvals: PendingApproval[], outcome: ApprovalOutcome): void {
    const [shown] = this.pending
    this.pending = this.pending.filter((approval) => !approvals.includes(approval))
    for (const { resolve } of approvals) resolve(outcome)
    if (this.pending[0] !== shown) this.showFirst()
  }

  private showFirst(): void {
    const [first] = this.pending
    if (first) this.terminal.report({ state: 'waiting', prompt: first.prompt })
  }
}
