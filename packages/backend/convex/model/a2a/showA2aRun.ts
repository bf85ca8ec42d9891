import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { MemberRef } from '../members/memberRefs'
import { takeFitting } from '../rows'
import { MAX_SHOWN_SAID, SHOWN_SAID_BYTES } from '../runs/given'
import type { RunAgent } from '../runs/showRun'
import type { Viewer } from '../runs/viewer'
import { findEndpoint } from './endpoints'
import { type A2aMessage, type A2aRun, findA2aRun, type Replies, repliesOf } from './records'

type Shown = 'conversationId' | 'taskId' | 'following' | 'delivery' | 'artifacts' | 'lastMessage' | 'lastError'

export interface A2aRunRecord extends Pick<A2aRun, Shown | 'externalState' | 'observedAt' | 'statusAt'> {
  agent: RunAgent
  canCancel: 'supported' | 'unsupported'
  cancel?: Omit<NonNullable<A2aRun['cancel']>, 'by'> & { by: MemberRef }
  replies: Replies
  place?: Doc<'runs'>['place']
  messages: (Pick<A2aMessage, 'kind' | 'text' | 'at' | 'status' | 'error'> & { by: MemberRef })[]
}

/** All that is shown of a run from a conversation that the viewer isn't in. */
export function withheldA2aRun(agent: RunAgent): A2aRunRecord {
  return {
    agent,
    following: false,
    delivery: 'sent',
    canCancel: 'supported',
    replies: 'none',
    artifacts: [],
    messages: [],
  }
}

export async function showA2aRun(
  ctx: QueryCtx,
  viewer: Viewer,
  run: Doc<'runs'>,
  agent: RunAgent,
): Promise<A2aRunRecord> {
  const row = await findA2aRun(ctx, run._id)
  if (!row) return withheldA2aRun(agent)
  const { conversationId, taskId, following, delivery, artifacts, lastMessage, lastError, cancel } = row
  const { externalState, observedAt, statusAt } = row
  const endpoint = await findEndpoint(ctx, row.agentId)
  const newestFirst = ctx.db
    .query('a2aMessages')
    .withIndex('by_run', (q) => q.eq('runId', run._id))
    .order('desc')
  const messages = (await takeFitting(newestFirst, MAX_SHOWN_SAID, SHOWN_SAID_BYTES)).reverse()
  return {
    ...{ agent, conversationId, taskId, following, delivery, artifacts, lastMessage, lastError },
    ...{ externalState, observedAt, statusAt, place: run.place },
    canCancel: endpoint?.cancel === 'unsupported' ? 'unsupported' : 'supported',
    cancel: cancel && { ...cancel, by: await viewer.memberRef(cancel.by) },
    replies: endpoint ? repliesOf(row) : 'none',
    messages: await Promise.all(
      messages.map(async ({ kind, text, at, status, error, by }) => ({
        ...{ kind, text, at, status, error },
        by: await viewer.memberRef(by),
      })),
    ),
  }
}
