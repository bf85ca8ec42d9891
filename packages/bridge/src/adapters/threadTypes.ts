import type {
  Answers,
  BridgeMessageOf,
  Received,
  RunHearing,
  RunMessageHow,
  RunSource,
  RuntimeMode,
  ThreadApprovalResultStatus,
  ThreadItem,
  ZozuFile,
} from '@varlo/protocol'
import type { T3Catalog } from '@varlo/protocol/t3Sharing'
import type { RunUpdate } from './types'

export type ThreadSource = Extract<RunSource, { kind: 'thread' }>
export type RunInfo = { title?: string; harness?: string; repo?: string; fromThreadSnapshot?: boolean }
export type ThreadReport = (source: ThreadSource, update: RunUpdate, info?: RunInfo) => void
export type T3Status = Omit<BridgeMessageOf<'t3_status'>, 'v' | 'type'>

/** The threads picked on this computer. Without an environment it applies in any. */
export type T3Selection = { environmentId?: string; threads: string[] }

export type SavedThreads = {
  /** By run id, the thread that was launched for it. */
  launched: Map<string, string>
  shared?: T3Selection
}

export interface BridgeEvents {
  threadSnapshotReports(): boolean
  threadApprovalReports(): boolean
  t3Status(status: T3Status): void
  threadClosed(threadId: string): void
  threadHearing(threadId: string, hearing: RunHearing): void
  threadMode(threadId: string, mode: RuntimeMode, modes?: RuntimeMode[]): void
  /** Hides every run key. All that an adapter reads of a thread passes through it first. */
  redact(text: string): string
}

/** An adapter at work for one period of sharing. */
export interface AdapterBridge {
  close(): void
  local?: { catalog(): T3Catalog; share(selection: T3Selection): void }
  threads?: ThreadControl
}

export type ThreadStart = Pick<Received<'start_thread'>, 'runId' | 'harness' | 'cwd' | 'repo' | 'prompt'> & {
  runtimeMode?: RuntimeMode
  wanted(): boolean
}

/** Files can take minutes to move, so `wanted` is asked again just before the text goes. */
export type ThreadText = { text: string; files?: ZozuFile[]; wanted(): boolean }
export type ThreadPage = { items: ThreadItem[]; older: boolean }
export type ThreadUpdate = { items: ThreadItem[]; removed?: string[]; reset?: boolean; older?: boolean }
export type ApprovalRefusal = 'no_pending_approval' | 'stale_prompt' | 'answer_failed'
export type ApprovalOutcome = ThreadApprovalResultStatus | ApprovalRefusal | undefined
export type QuestionRefusal = 'no_pending_question' | 'stale_prompt' | 'invalid_answer' | 'answer_failed'

/** A ref is a thread's id, or the id of the run that it was launched for. What is missing counts as unavailable. */
export interface ThreadControl {
  /** Waits for `bind` before it reports anything of the thread. Fails with a `ThreadStartError`. */
  start(request: ThreadStart, bind: (threadId: string) => Promise<void>): Promise<void>
  stop(ref: string, requestId?: string): Promise<'stopped' | undefined>
  /** With a request id it gives a status, without one a refusal or nothing. */
  answer(ref: string, promptId: string, answer: 'allow' | 'deny', requestId?: string): Promise<ApprovalOutcome>
  shares?(ref: string): boolean
  /** `busy`: a turn is running, and nothing was sent. */
  send?(ref: string, message: ThreadText & { messageId: string }): Promise<'sent' | 'busy'>
  /** Settles once no turn is running, and when sharing stops. */
  turnEnd?(ref: string): Promise<void>
  setMode?(ref: string, mode: RuntimeMode): Promise<void>
  /** False when no turn was running. */
  interrupt?(ref: string): Promise<boolean>
  answerQuestion?(ref: string, promptId: string, answers: Answers): Promise<QuestionRefusal | undefined>
  /** Fails with a `ThreadDeliveryError`. `busy`: it can't join the running turn, and nothing was sent. */
  deliver?(ref: string, delivery: ThreadText & { id: string }): Promise<RunMessageHow | 'busy'>
  watch?(ref: string, send: (update: ThreadUpdate) => void): void
  unwatch?(ref: string): void
  history?(ref: string, beforeItemId: string): Promise<ThreadPage>
  diff?(ref: string, turn: number): Promise<{ diff: string; cut: boolean }>
}

export type ThreadStartReason =
  | 'owner_only'
  | 'sharing_stopped'
  | 't3_not_paired'
  | 't3_unavailable'
  | 't3_auth'
  | 'project_not_registered'
  | 'harness_disabled'
  | 'mode_unsupported'
  | 'launch_failed'

export class ThreadStartError extends Error {
  override name = 'ThreadStartError'

  constructor(
    readonly reason: ThreadStartReason,
    message: string,
  ) {
    super(message)
  }
}

export class ThreadDeliveryError extends Error {
  override name = 'ThreadDeliveryError'

  constructor(
    message: string,
    /** The request went out and no answer came: the thread may have the messages all the same. */
    readonly maybeSent = false,
  ) {
    super(message)
  }
}
