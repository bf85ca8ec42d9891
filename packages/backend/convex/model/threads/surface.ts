import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { requireOnline } from '../machines/machines'
import type { Surface, SurfaceId } from '../surfaces/surface'
import { bridgeTakes, isOpen, requireThread, type Thread, updateFirst } from './threads'

const STOPPING = 'This thread is being stopped.'

export function threadSurface(thread: Thread): Surface {
  const { run, runId, machine, machineId, threadRef, access, loweredFrom, driverBefore } = thread
  const startedBy = run.startedBy ?? machine.linkedBy
  return {
    ...{ _id: runId, runId, machineId, startedBy, driver: run.driver, driverBefore, access, loweredFrom },
    endedAt: run.endedAt,
    noun: 'thread',
    obstacleOn() {
      if (!bridgeTakes(thread, 'thread_driver')) return updateFirst(machine)
      return run.stopConfirmation === 'pending' ? STOPPING : undefined
    },
    save: (ctx, { driver: _onRun, ...fields }) => ctx.db.patch(thread._id, fields),
    driverMessage: (driver) => ({ type: 'thread_driver_changed', threadRef, driver, starterId: startedBy }),
    accessMessage: (level) => ({ type: 'change_thread_access', threadRef, access: level }),
  }
}

export async function requireThreadSurface(ctx: QueryCtx & { caller: Doc<'members'> }, runId: SurfaceId) {
  return threadSurface(await requireThread(ctx, runId))
}

/** For input that must arrive now or not at all. */
export function requireSteerable(thread: Thread): void {
  if (!isOpen(thread)) refuse('conflict', 'This thread has ended.')
  if (thread.run.stopConfirmation === 'pending') refuse('conflict', STOPPING)
  requireOnline(thread.machine)
  if (thread.machine.sharingStopped) refuse('conflict', 'Sharing is stopped.')
}
