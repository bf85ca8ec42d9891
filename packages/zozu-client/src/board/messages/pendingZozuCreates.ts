import type { Run } from '../run'
import { segment } from '../sides/board'
import { actorOfPost, type BoardEvent, type BoardMessage, mayBeSameActor, parentOf } from '../sides/boardRecords'
import type { PendingZozuCreate } from '../state/format'
import { type Memory, type MessageRecord, registerRecord } from '../state/memory'
import { learnBridgeBoardActor } from './boardActor'
import { formatZozuToBoardText } from './bodies'

const MAX_SCANNED_PAGES = 100
const MAX_ABANDONED = 200

/** Looks among the board's unhandled events for the posts whose answer was never recorded. */
export async function reconcilePendingZozuCreates(run: Run): Promise<void> {
  const pending = run.memory.pendingZozuCreates
  if (pending.size === 0) return
  let after = run.memory.boardCursor
  for (let pages = 0; pages < MAX_SCANNED_PAGES && pending.size > 0; pages++) {
    const { events, cursor = after } = await run.board.eventsAfter(after, '/events reconcile')
    for (const event of events) if (event.type === 'message.posted') tryAdoptPendingZozuCreate(run, event)
    // What is left at the end of the events never arrived, and is posted afresh.
    if (events.length === 0 || cursor === after) {
      const abandoned = [...run.memory.abandonedZozuCreates, ...pending.values()]
      run.memory.abandonedZozuCreates = abandoned.slice(-MAX_ABANDONED)
      pending.clear()
    }
    after = cursor
  }
  await run.stateWriter.flush()
}

/** Takes a board post that is such a post as its room message's copy, and answers whether it was one. */
export function tryAdoptPendingZozuCreate(run: Run, event: BoardEvent): boolean {
  const { pendingZozuCreates, seenBoardIds, bridgeBoardActor } = run.memory
  const post = event.message
  const actor = actorOfPost(event)
  if (!post?.id || seenBoardIds.has(post.id) || !mayBeSameActor(bridgeBoardActor, actor)) return false
  const create =
    [...pendingZozuCreates.values()].find((pending) => isPostOf(pending, post)) ??
    (actor === bridgeBoardActor ? editedCopy(run.memory, post) : undefined)
  if (!create) return false
  learnBridgeBoardActor(run, actor)
  run.following?.lookAgain(recordZozuCreate(run, create, post.id))
  return true
}

/** Settles a request that got through after it was given up, and answers whether the post was one. Nobody needs two copies. */
export async function settleLateCopy(run: Run, event: BoardEvent): Promise<boolean> {
  const { memory } = run
  const post = event.message
  if (!post?.id || !memory.bridgeBoardActor || actorOfPost(event) !== memory.bridgeBoardActor) return false
  const late = memory.abandonedZozuCreates.find((create) =>
    create.lateBoardId ? create.lateBoardId === post.id : isPostOf(create, post),
  )
  if (!late) return false
  // Before it is deleted: when nothing says whether that worked, the event comes again with an empty post.
  late.lateBoardId = post.id
  await run.stateWriter.flush()
  if (memory.seenVarloIds.has(late.varloMessageId)) {
    const answer = await run.board.post(`/messages/${segment(post.id)}/delete`, {})
    if (!answer.isOk && !answer.isPermanent) throw answer.failure(`POST /messages/${post.id}/delete`)
    memory.seenBoardIds.add(post.id)
  } else run.following?.lookAgain(recordZozuCreate(run, late, post.id))
  return true
}

/**
 * The board shows a post as it is now. One that was edited there is still known by its author's name, if it is alone, and
 * no late copy of an earlier message.
 */
function editedCopy({ pendingZozuCreates, abandonedZozuCreates }: Memory, post: BoardMessage) {
  if (abandonedZozuCreates.some((create) => isPostOf(create, post))) return undefined
  const alike = [...pendingZozuCreates.values()].filter(
    ({ author, boardParentId }) =>
      boardParentId === parentOf(post) && post.text?.startsWith(formatZozuToBoardText(author, '')),
  )
  return alike.length === 1 ? alike[0] : undefined
}

function isPostOf({ boardText, boardParentId }: PendingZozuCreate, post: BoardMessage): boolean {
  return boardText === post.text && boardParentId === parentOf(post)
}

export function recordZozuCreate(run: Run, create: PendingZozuCreate, boardMessageId: string): MessageRecord {
  const { varloMessageId, varloParentId } = create
  const record = registerRecord(run.memory, {
    boardMessageId,
    varloMessageId,
    varloParentId,
    postedAt: create.postedAt,
    lastObservedZozuEditedAt: create.editedAt,
    origin: 'zozu',
    author: create.author,
    lastZozuBody: create.zozuBody,
    lastBoardText: create.boardText,
  })
  run.memory.pendingZozuCreates.delete(varloMessageId)
  run.preparedZozuUploads.delete(varloMessageId)
  run.unsentPosts.delete(varloMessageId)
  run.save()
  if (!varloParentId) run.following?.watchRepliesFor(varloMessageId)
  return record
}
