import type { BridgeMessageOf, Prompt, ReportedRunState, ThreadItem } from '@varlo/protocol'
import type { TestCaller } from '@varlo/room-host/testing'
import type { FunctionArgs } from 'convex/server'
import { api } from '../../convex/_generated/api'
import type { TestMachine } from './machines'

type Start = Partial<FunctionArgs<typeof api.runs.start>>
type Batch = Pick<BridgeMessageOf<'thread_items'>, 'removed' | 'reset' | 'older'>

/** A member starts a T3 Code thread on a played machine, and it is at work. Empties the inbox. */
export async function startThread(machine: TestMachine, member: Pick<TestCaller, 'mutation'>, start: Start = {}) {
  const { machineId } = machine
  const { runId } = await member.mutation(api.runs.start, {
    machineId,
    harness: 'claude-code',
    via: 'thread',
    ...start,
  })
  const thread = playThread(machine, `thread-of-${runId}`)
  await machine.send({ type: 'thread_bound', runId, threadRef: thread.threadRef })
  await thread.report('working')
  await machine.take()
  return { ...thread, runId }
}

/** What a bridge would report of one thread. */
export function playThread(machine: TestMachine, threadRef: string) {
  const source = { kind: 'thread', threadRef } as const
  return {
    threadRef,
    report: (state: ReportedRunState, more: { prompt?: Prompt; title?: string; fromThreadSnapshot?: true } = {}) =>
      machine.send({ type: 'run_state_changed', source, state, ...more }),
    show: (items: ThreadItem[], batch?: Batch) => machine.send({ type: 'thread_items', threadRef, items, ...batch }),
  }
}
