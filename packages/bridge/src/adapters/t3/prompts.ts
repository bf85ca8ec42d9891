import { createHash, randomUUID } from 'node:crypto'
import type { Prompt, Question } from '@varlo/protocol'
import type { BridgeEvents } from '../threadTypes'
import type { T3Connection } from './connection'
import type { T3Item, T3Question } from './records'
import { approvalText, questionsText } from './t3thread'

/** The room can answer it only when its prompt has an id. */
export type PendingPrompt = {
  requestId: string
  prompt: Prompt
  decisions?: (string | undefined)[]
  /** How many answers T3 Code has refused. */
  refusals?: number
  /** T3 Code's own, in the order of the prompt's questions. */
  questionIds?: string[]
}

// Answers travel in an object keyed by question id, and the room takes only such names for an object's fields.
const FIELD_NAME = /^(?![$_])[ -~]{1,200}$/

export const UNREADABLE_PROMPT: Prompt = {
  kind: 'question',
  text: 'T3 Code is waiting for an answer. Open the thread in T3 Code.',
}

/** Reads what a thread asks. */
export class Prompts {
  // Kept through reconnects, so that an answer on its way doesn't go stale.
  private readonly promptIds = new Map<string, string>()

  constructor(
    private readonly connection: T3Connection,
    private readonly events: Pick<BridgeEvents, 'threadApprovalReports'>,
  ) {}

  /** Nothing when the request waits no longer. */
  async promptFor(threadId: string, requestId: string): Promise<PendingPrompt | undefined> {
    const { runtimeRequests, turnItems } = await this.connection.projection(threadId)
    const onlyInT3 = (text: string): PendingPrompt => ({ requestId, prompt: { kind: 'question', text } })
    const request = runtimeRequests.find(({ id }) => id === requestId)
    if (!request) {
      const text = secretOrLinkText(turnItems.find(({ id }) => id === requestId))
      return text ? onlyInT3(text) : undefined
    }
    if (request.status !== 'pending') return undefined
    const item = turnItems.find((candidate) => candidate.requestId === requestId)
    const isLive = request.responseCapability.type === 'live'

    if (request.kind === 'user_input') {
      const asked = item?.questions ?? []
      const text = questionsText(asked)
      if (!isLive || asked.length === 0 || !asked.every(({ id }) => id)) {
        return onlyInT3(text || 'The agent asked a question. Answer it in T3 Code.')
      }
      const questions = asked.slice(0, 20).map(toQuestion)
      const form = {
        promptId: this.lastingId('question-v1', threadId, requestId),
        questions: withIdsForRoom(questions),
      }
      return {
        requestId,
        questionIds: questions.map(({ id }) => id),
        prompt: { kind: 'question', text: text || 'The agent asked a question.', ...form },
      }
    }

    const text = approvalText(item, request.kind)
    if (!isLive) return onlyInT3(`${text} Answer it in T3 Code.`)
    const promptId = this.events.threadApprovalReports()
      ? this.lastingId('approval-v1', threadId, requestId)
      : this.keptId(requestId)
    return {
      requestId,
      decisions: item?.options?.length ? item.options.map(({ decision }) => decision) : undefined,
      prompt: { kind: 'approval', text, action: item?.prompt || undefined, promptId },
    }
  }

  private keptId(requestId: string): string {
    const promptId = this.promptIds.get(requestId) ?? randomUUID()
    this.promptIds.set(requestId, promptId)
    return promptId
  }

  /** The same after a restart, so that the room knows what it has answered already, and a person's choices stay. */
  private lastingId(kind: string, threadId: string, requestId: string): string {
    const named = JSON.stringify([this.connection.environmentId ?? null, threadId, requestId])
    return `${kind}:${createHash('sha256').update(named).digest('hex')}`
  }
}

function secretOrLinkText(item: T3Item | undefined): string | undefined {
  if (item?.type === 'secret_request' && item.secretStatus === 'pending') {
    return `The agent asks for ${item.label?.trim() || 'a secret'}. Enter it in T3 Code; secrets never go through the room.`
  }
  if (item?.type === 'link_request' && item.linkStatus === 'pending') {
    return 'The agent asks to link another machine to T3 Code. Answer it in T3 Code.'
  }
}

/** An agent may use a question's whole text as its id. All are numbered then, so that no two ids fall together. */
function withIdsForRoom(questions: Question[]): Question[] {
  if (questions.every(({ id }) => FIELD_NAME.test(id))) return questions
  return questions.map((question, index) => ({ ...question, id: `question-${index + 1}` }))
}

function toQuestion({ id = '', question = '', header, options, multiSelect, allowCustomAnswer }: T3Question): Question {
  return {
    id,
    header: (header || question).slice(0, 200),
    question: question.slice(0, 2000),
    options: options.slice(0, 50).map(({ label = '', description }) => ({
      label: label.slice(0, 200),
      description: description?.slice(0, 500) || undefined,
    })),
    multiSelect: multiSelect || undefined,
    allowCustomAnswer: allowCustomAnswer !== false,
  }
}
