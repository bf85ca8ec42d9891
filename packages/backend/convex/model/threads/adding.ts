import type { ZozuMessageOf } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { findQueued, queueToBridge } from '../bridge/inbox'
import { changeRun } from '../runs/lifecycle'

type NewThread = Partial<Doc<'threads'>> & { threadRef: string }
type Launch = Omit<ZozuMessageOf<'start_thread'>, 'v' | 'type' | 'runId' | 'harness' | 'repo'>

export async function addThread(ctx: MutationCtx, run: Doc<'runs'>, machine: Doc<'machines'>, thread: NewThread) {
  const { threadRef, access = 'watch', mode = 'approval-required', ...fields } = thread
  await ctx.db.insert('threads', { ...fields, runId: run._id, machineId: machine._id, access, mode, older: false })
  await changeRun(ctx, run, { threadRef })
}

/** It goes by its run's id until the bridge tells T3 Code's. */
export async function launchThread(
  ctx: MutationCtx,
  run: Doc<'runs'>,
  machine: Doc<'machines'>,
  { loweredFrom, ...launch }: Launch & Pick<Doc<'threads'>, 'loweredFrom'>,
): Promise<void> {
  const { _id: runId, harness, repo, title } = run
  const startSeq = await queueToBridge(ctx, machine, { type: 'start_thread', runId, harness, repo, ...launch })
  const queued = startSeq === undefined ? null : await findQueued(ctx, machine._id, startSeq)
  if (queued?.message.type === 'start_thread') {
    const { startedBy, accountable, cwd, prompt, runtimeMode } = queued.message
    await ctx.db.insert('threadStarts', { runId, startedBy, accountable, cwd, prompt, runtimeMode })
  }
  await addThread(ctx, run, machine, {
    threadRef: runId,
    startSeq,
    starting: true,
    hasOwnTitle: title !== undefined,
    access: launch.access,
    loweredFrom,
    mode: launch.runtimeMode,
  })
}
