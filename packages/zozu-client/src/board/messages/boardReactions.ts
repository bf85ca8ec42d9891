import type { Run } from '../run'
import { actorOfChange, type BoardEvent, mayBeSameActor } from '../sides/boardRecords'
import type { Memory, MessageRecord } from '../state/memory'
import { changeInRoom, livingRecordFor } from './boardChanges'
import { boardEmojiToUnicode, canonicalBoardEmoji } from './boardEmoji'
import { boardAuthorName } from './bodies'
import { about } from './records'

const UNNAMED_ACTOR = '__board_user__'

export function reactionKey({ boardMessageId }: MessageRecord, name: string, isAdded: boolean): string {
  return `${boardMessageId}|${name}|${isAdded ? 'added' : 'removed'}`
}

export function setPresence(set: Set<string>, member: string, isPresent: boolean): void {
  if (isPresent) set.add(member)
  else set.delete(member)
}

/** The bridge's member shows an emoji in the room for as long as anyone on the board holds it. */
export async function mirrorBoardReaction(run: Run, event: BoardEvent): Promise<void> {
  const record = await livingRecordFor(run, event)
  const name = canonicalBoardEmoji(event.payload?.emoji ?? '')
  if (!record || !name) return
  const isAdded = event.type === 'reaction.added'
  const actor = actorOfChange(event)
  const key = reactionKey(record, name, isAdded)
  if (run.memory.selfReactions.expects(key) && mayBeEcho(run.memory, actor)) {
    if (!run.memory.selfReactions.consume(key)) return
    setPresence(record.zozuToBoardReactions, name, isAdded)
    return run.following?.lookAgain(record)
  }
  await run.ownReactions.run(async () => {
    const actors = new Set(record.boardActorsByEmoji.get(name))
    setPresence(actors, actor || UNNAMED_ACTOR, isAdded)
    const isMirrored = record.boardToZozuReactions.has(name)
    const isDue = isAdded ? !isMirrored && !record.userOwnedZozuReactions.has(name) : isMirrored && actors.size === 0
    if (isDue && !(await reactInRoom(run, record, name, event)) && isAdded) return
    if (actors.size > 0) record.boardActorsByEmoji.set(name, actors)
    else record.boardActorsByEmoji.delete(name)
  })
}

function mayBeEcho({ bridgeBoardActor, knownExternalBoardActors }: Memory, actor: string): boolean {
  return bridgeBoardActor ? mayBeSameActor(bridgeBoardActor, actor) : !knownExternalBoardActors.has(actor)
}

function reactInRoom(run: Run, record: MessageRecord, name: string, { type, actor }: BoardEvent): Promise<boolean> {
  const isAdded = type === 'reaction.added'
  const emoji = boardEmojiToUnicode(name)
  return run.inFlightBoardToZozu.hold(async () => {
    const fn = isAdded ? 'messages.react' : 'messages.unreact'
    const isDone = await changeInRoom(run, fn, { messageId: record.varloMessageId, emoji })
    setPresence(record.boardToZozuReactions, name, isAdded && isDone)
    if (!isDone) return false
    const action = isAdded ? 'reaction_added' : 'reaction_removed'
    run.emitSync({ direction: 'board_to_zozu', action, ...about(record), author: boardAuthorName(actor), emoji })
    return true
  })
}
