import type { ZozuClient } from '../client/zozuClient'
import { clamp } from '../waits/clock'
import { ensureBridgeBoardActor } from './messages/boardActor'
import {
  drainDeferredBoardTaskEvents,
  drainOfflineBoardEvents,
  followBoard,
  waitForBoard,
} from './messages/boardEvents'
import { readChannel } from './messages/channelAccess'
import { reconcilePendingBoardCreates } from './messages/pendingBoardCreates'
import { reconcilePendingZozuCreates } from './messages/pendingZozuCreates'
import { ZozuWatches } from './messages/zozuWatches'
import { type BridgeOptions, Run, scopeOf } from './run'
import { checkScopes } from './scopes'
import { readThreads, WINDOW_SIZE } from './sides/room'
import type { BoardSyncState } from './state/format'
import { loadBoardSyncState } from './state/loading'
import { memoryOf, serializeState } from './state/memory'
import { createBoardSyncStateWriter } from './state/stateWriter'
import { type BoardTaskBridge, createBoardTaskBridge } from './tasks/boardTaskSync'

const DEFAULT_WAIT_SEC = 20
const LONGEST_WAIT_SEC = 300

/** Mirrors a board channel and a room channel, both ways, until it is stopped. Losing the room's channel is an error. */
export async function bridgeBoardAndZozu(client: ZozuClient, options: BridgeOptions): Promise<{ syncedCount: number }> {
  if (options.signal?.aborted) return { syncedCount: 0 }
  const saved = options.stateFile ? await loadBoardSyncState(options.stateFile, scopeOf(options)) : undefined
  const run = new Run(client, options, memoryOf(saved))
  const watches = new ZozuWatches(run)
  const tasks = options.syncTasks ? createBoardTaskBridge(run, saved?.tasks) : undefined
  run.following = watches
  run.taskBridge = tasks
  try {
    await checkScopes(run)
    if (saved) await waitForBoard(run)
    await (saved ? ensureBridgeBoardActor(run) : takeBaselines(run))
    await openState(run, saved, tasks)
    if (saved) await catchUp(run, watches)
    await tasks?.startLive()
    run.signal.throwIfAborted()
    watches.start()
    options.onReady?.({ boardCursor: run.memory.boardCursor })
    await followBoard(run, clamp(Math.floor(options.waitSec ?? DEFAULT_WAIT_SEC), 1, LONGEST_WAIT_SEC))
  } catch (error) {
    if (!run.isStopped) throw error
  } finally {
    run.stop()
    watches.stop()
    await Promise.all([run.zozuChain.settled(), tasks?.stop()])
    // The writer reports its own failure.
    await run.stateWriter.flush().catch(() => {})
  }
  if (run.lostAccess) throw run.lostAccess
  return { syncedCount: run.syncedCount }
}

/** At a first start, neither side's history is mirrored. */
async function takeBaselines(run: Run): Promise<void> {
  const { memory, room, board, options } = run
  const channelId = options.varloChannelId
  const history = await readChannel(run, () => room.messages('messages.list', { channelId, limit: WINDOW_SIZE }))
  const threads = readThreads(await room.call('messages.unreadThreads', { channelId, limit: 1 }))
  const lastWords = [...history, ...threads].map(({ postedAt = 0, lastReplyAt = postedAt }) => lastReplyAt)
  memory.zozuRepliesAfter = Math.max(0, ...lastWords)
  for (const { messageId, postedAt } of history) {
    memory.seenVarloIds.add(messageId)
    memory.baselineVarloIds.add(messageId)
    if (postedAt === undefined || postedAt < (memory.zozuBaselineAt ?? 0)) continue
    memory.zozuBaselineAt = memory.zozuHighWaterAt = postedAt
    memory.zozuHighWaterId = messageId
  }
  await ensureBridgeBoardActor(run)
  const answer = await board.events({ last: '1' })
  if (!answer.isOk) throw answer.shortFailure('/events baseline')
  const { events, cursor = '0' } = answer.page()
  memory.boardCursor = cursor
  for (const { message } of events) if (message?.id) memory.seenBoardIds.add(message.id)
}

/** The baselines are on disk before anything is mirrored, and the claim key before any claim. */
async function openState(run: Run, saved: BoardSyncState | undefined, tasks: BoardTaskBridge | undefined) {
  const { memory, options } = run
  if (options.stateFile) {
    const snapshot = () => serializeState(memory, scopeOf(options), tasks ? tasks.exportState() : saved?.tasks)
    run.stateWriter = createBoardSyncStateWriter(options.stateFile, snapshot, (error) => options.onError?.(error))
  }
  if (!saved) await run.stateWriter.flush()
  if (!tasks) return
  memory.taskBoardCursor ??= memory.boardCursor
  await tasks.restore()
  if (!saved?.tasks?.claimKey) await run.stateWriter.flush()
}

/** The room comes last: until the board's events are replayed, the bridge's own posts there would look new. */
async function catchUp(run: Run, watches: ZozuWatches): Promise<void> {
  await reconcilePendingZozuCreates(run)
  await reconcilePendingBoardCreates(run)
  await drainDeferredBoardTaskEvents(run)
  await drainOfflineBoardEvents(run)
  await run.zozuChain.run(() => watches.catchUp())
}
