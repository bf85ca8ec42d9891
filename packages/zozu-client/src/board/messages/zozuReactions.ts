import type { Run } from '../run'
import type { MessageView } from '../sides/room'
import type { MessageRecord } from '../state/memory'
import { changeOnBoard } from './announcedWrites'
import { ensureBridgeBoardActor } from './boardActor'
import { changeInRoom } from './boardChanges'
import { boardEmojiToUnicode, unicodeToBoardEmoji } from './boardEmoji'
import { reactionKey, setPresence } from './boardReactions'
import { about } from './records'

/** The bridge shows an emoji on the board for as long as anyone in the room, itself aside, holds it. */
export async function syncZozuReactionsToBoard(run: Run, record: MessageRecord, view: MessageView): Promise<void> {
  const wanted = await run.ownReactions.run(() => settleOwnReactions(run, record, view))
  if (!wanted) return
  for (const name of new Set([...wanted, ...record.zozuToBoardReactions])) {
    const isAdded = wanted.has(name)
    if (isAdded === record.zozuToBoardReactions.has(name)) continue
    await ensureBridgeBoardActor(run)
    if (isAdded !== record.zozuToBoardReactions.has(name)) await reactOnBoard(run, record, name, isAdded)
  }
}

/** Answers the names that people in the room hold, and nothing for a message that is gone. */
async function settleOwnReactions(run: Run, record: MessageRecord, seen: MessageView) {
  // A view from before the bridge's latest reaction would pass that off as somebody's own doing.
  const view = showsKnownReactions(record, seen) ? seen : await run.room.message(seen.messageId)
  if (!view || view.deletedAt !== undefined || record.deleted) return undefined
  const reactions = namedReactions(view)
  const isMirror = ({ name, mine }: NamedReaction) => mine && record.boardToZozuReactions.has(name)
  const wanted = reactions.filter((reaction) => reaction.count > (isMirror(reaction) ? 1 : 0))
  record.userOwnedZozuReactions = namesOf(reactions.filter((reaction) => reaction.mine && !isMirror(reaction)))
  record.boardToZozuReactions = namesOf(reactions.filter(isMirror))
  await restoreMirrors(run, record)
  if (view !== seen) run.save()
  return namesOf(wanted)
}

function showsKnownReactions(record: MessageRecord, view: MessageView): boolean {
  const shown = namesOf(namedReactions(view).filter((reaction) => reaction.mine))
  const known = [...record.boardToZozuReactions, ...record.userOwnedZozuReactions]
  return shown.size === known.length && known.every((name) => shown.has(name))
}

type NamedReaction = ReturnType<typeof namedReactions>[number]

function namedReactions({ reactions = [] }: MessageView) {
  return reactions.flatMap(({ emoji, count, mine }) => {
    const name = unicodeToBoardEmoji(emoji)
    return name ? [{ name, count, mine }] : []
  })
}

function namesOf(reactions: NamedReaction[]): Set<string> {
  return new Set(reactions.map(({ name }) => name))
}

/** Whoever else uses the bridge's member may have taken away what people on the board still hold. */
async function restoreMirrors(run: Run, record: MessageRecord): Promise<void> {
  for (const [name, actors] of record.boardActorsByEmoji) {
    const emoji = boardEmojiToUnicode(name)
    const isShown = record.boardToZozuReactions.has(name) || record.userOwnedZozuReactions.has(name)
    if (isShown || actors.size === 0 || !emoji) continue
    const isDone = await changeInRoom(run, 'messages.react', { messageId: record.varloMessageId, emoji })
    setPresence(record.boardToZozuReactions, name, isDone)
    run.save()
  }
}

function reactOnBoard(run: Run, record: MessageRecord, name: string, isAdded: boolean): Promise<void> {
  return changeOnBoard(run, record, {
    endpoint: 'reactions',
    body: isAdded ? { emoji: name } : { emoji: name, remove: true },
    writes: run.memory.selfReactions,
    key: reactionKey(record, name, isAdded),
    onDone() {
      setPresence(record.zozuToBoardReactions, name, isAdded)
      const action = isAdded ? 'reaction_added' : 'reaction_removed'
      run.emitSync({ direction: 'zozu_to_board', action, ...about(record), emoji: boardEmojiToUnicode(name) ?? name })
    },
    onRefused() {
      // So a refused removal counts as done, and a refused addition is tried again at the next view.
      record.zozuToBoardReactions.delete(name)
    },
  })
}
