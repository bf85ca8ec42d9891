import type { BridgeMessageOf, Prompt, ReportedRunState, ThreadItem } from '@varlo/protocol'
import type { TestCaller } from '@varlo/room-host/testing'
import type { FunctionArgs } from 'convex/server'
import { expect } from 'vitest'
import { api } from '../../convex/_generated/api'
import type { Id } from '../../convex/_generated/dataModel'
import type { TestMachine } from './machines'
import type { Room } from './rooms'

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

/** As many more runs that are just like this one, each with its own name, thread and work: months leave them behind. */
export async function leaveOpen(room: Room, runId: Id<'runs'>, count: number): Promise<void> {
  await room.run(async ({ db }) => {
    const run = fieldsOf((await db.get(runId)) ?? expect.fail('There is no such run.'))
    const threads = db.query('threads').withIndex('by_run', (q) => q.eq('runId', runId))
    const followed = db.query('a2aRuns').withIndex('by_run', (q) => q.eq('runId', runId))
    const [thread, a2aRun] = [await threads.first(), await followed.first()]
    for (let number = 2; number < count + 2; number++) {
      const own = {
        threadRef: run.threadRef && `${run.threadRef}-${number}`,
        stateChangedAt: run.stateChangedAt - number,
      }
      const copyId = await db.insert('runs', { ...run, ...own, label: run.label.replace(' (', ` ${number} (`) })
      if (thread) await db.insert('threads', { ...fieldsOf(thread), runId: copyId })
      if (a2aRun) await db.insert('a2aRuns', { ...fieldsOf(a2aRun), runId: copyId })
    }
  })
}

function fieldsOf<Row extends { _id: unknown; _creationTime: number }>({ _id, _creationTime, ...fields }: Row) {
  return fields
}
