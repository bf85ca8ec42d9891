// The read point passes a number only when every message and reply up to it has been on screen.

export interface ReadMemory<Id extends string = string> {
  /** All that has been on screen, by number. A message that the room has reported gone keeps only its number. */
  seen: Map<number, Id | undefined>
  /** For each thread's first message, the number up to which the thread has been seen without a gap. */
  threadThrough: Map<Id, number>
  /** The highest mark that the room has taken. */
  marked: number
  /** The mark that is on its way. */
  pending?: number
}

export interface ReadMark<Id extends string = string> {
  messageId: Id
  seq: number
}

export interface PaneRow<Id extends string = string> extends ReadMark<Id> {
  isShown: boolean
}

export interface ReadView<Id extends string = string> {
  readSeq: number
  /** `complete`: the list reaches the newest message. `reachesRead`: it reaches back to the read point. */
  main: { rows: PaneRow<Id>[]; complete: boolean; reachesRead: boolean }
  /** The open thread, once its replies are loaded. */
  replies?: { rows: PaneRow<Id>[]; parentId: Id }
  /** The threads with unread replies. */
  threads: { parentId: Id; lastReplySeq?: number; firstNewSeq?: number }[]
  threadsComplete: boolean
}

export function newReadMemory<Id extends string>(): ReadMemory<Id> {
  return { seen: new Map(), threadThrough: new Map(), marked: 0 }
}

/** Notes what is on screen, and answers how far the channel is read and which shown replies lie beyond that. */
export function readThrough<Id extends string>(
  memory: ReadMemory<Id>,
  view: ReadView<Id>,
): { upTo: ReadMark<Id> | undefined; seen: Id[] } {
  const replyRows = view.replies?.rows ?? []
  for (const { messageId, seq, isShown } of [...view.main.rows, ...replyRows]) {
    if (isShown && !memory.seen.has(seq)) memory.seen.set(seq, messageId)
  }
  noteOpenThread(memory, view)

  const stop = firstPossiblyUnseen(memory, view)
  let upTo: ReadMark<Id> | undefined
  for (const [seq, messageId] of memory.seen) {
    if (messageId && seq < stop && seq > (upTo?.seq ?? view.readSeq)) upTo = { messageId, seq }
  }
  const readSeq = upTo?.seq ?? view.readSeq
  return { upTo, seen: replyRows.filter((row) => row.isShown && row.seq > readSeq).map((row) => row.messageId) }
}

function noteOpenThread({ seen, threadThrough }: ReadMemory, { replies, readSeq }: ReadView): void {
  if (!replies) return
  const fresh = replies.rows.filter((row) => row.seq > readSeq && row.messageId !== replies.parentId)
  const unseen = fresh.find((row) => !seen.has(row.seq))
  const through = unseen ? unseen.seq - 1 : (fresh.at(-1)?.seq ?? readSeq)
  threadThrough.set(replies.parentId, Math.max(through, threadThrough.get(replies.parentId) ?? 0))
}

function firstPossiblyUnseen({ seen, threadThrough }: ReadMemory, view: ReadView): number {
  const { readSeq, main, replies, threads } = view
  const firstUnseenFrom = (start: number) => {
    let seq = Math.max(start, readSeq + 1)
    while (seen.has(seq)) seq++
    return seq
  }

  const stops = [main.rows, replies?.rows ?? []].map(
    (rows) => rows.find(({ seq }) => seq > readSeq && !seen.has(seq))?.seq ?? Number.POSITIVE_INFINITY,
  )
  // Any number that was never shown may be a message that isn't loaded, or a reply in a thread that isn't listed.
  if (!main.reachesRead || !view.threadsComplete) stops.push(firstUnseenFrom(0))
  if (!main.complete) stops.push(firstUnseenFrom((main.rows.at(-1)?.seq ?? 0) + 1))
  for (const { parentId, lastReplySeq = Number.POSITIVE_INFINITY, firstNewSeq = 0 } of threads) {
    const through = Math.max(readSeq, threadThrough.get(parentId) ?? 0)
    if (parentId === replies?.parentId || lastReplySeq <= through) continue
    stops.push(firstUnseenFrom(Math.max(firstNewSeq, through + 1)))
  }
  return Math.min(...stops)
}
