/*
 * Reads a shared thread's past: pages of older items, and the diff of one turn. A page comes from
 * the items that the thread's Follow holds, then from the history route, and from a whole
 * projection if that route fails. Fetched items are given back to the Follow, so that later events
 * can still change or withdraw them. Sharing is checked again after the waits, as it may have
 * ended meanwhile.
 */
import { byOrder, THREAD_ITEM_LIMITS } from '@varlo/protocol'
import type { ThreadPage } from '../threadTypes'
import type { T3Client } from './client'
import { record, text } from './readers'
import { readHistoryPage } from './records'
import { isRefusedStatus, isT3Error, T3_PROTOCOL, T3Error, t3Address } from './t3client'
import { newThreadContext, ownItems, shownItems } from './t3thread'

const PAGE_ITEMS = 50
const HISTORY_TIMEOUT_MS = 20_000

export async function readHistory(client: T3Client, ref: string, beforeItemId: string): Promise<ThreadPage> {
  const threadId = client.scope.sharedId(ref)
  const follow = client.follows.get(threadId)
  const held = follow?.heldBefore(beforeItemId) ?? []
  // With 60 held, the newest 50 are enough. With 20 held they are enough only if nothing older
  // exists; otherwise they are joined to a fetched page.
  if (held.length >= PAGE_ITEMS || (held.length > 0 && !follow?.older)) {
    return newestOf({ items: held, older: follow?.older ?? false })
  }
  client.connection.require()
  // Starting from the oldest held item keeps the fetched page from overlapping the held ones.
  const oldestKnown = held[0]?.itemId ?? beforeItemId
  const page = await historyBefore(client, threadId, oldestKnown).catch((error) => {
    // Refused access goes to the caller; any other failure, a timeout or unreadable answer
    // included, leads to the projection.
    if (isT3Error(error, 't3_auth')) throw error
    return projectionBefore(client, threadId, oldestKnown)
  })
  client.scope.sharedId(ref)
  return newestOf({ items: [...page.items, ...held].sort(byOrder), older: page.older })
}

export async function readDiff({ connection, scope }: T3Client, ref: string, turn: number) {
  const threadId = scope.sharedId(ref)
  const rpc = connection.require()
  if (!Number.isInteger(turn) || turn < 1) throw new T3Error('rpc', 'No such turn.')
  const answer = await rpc.request('orchestration.getTurnDiff', {
    threadId,
    fromTurnCount: turn - 1,
    toTurnCount: turn,
  })
  scope.sharedId(ref)
  const { diff = '' } = record({ diff: text })(answer)
  // The limit is in bytes, so text beyond ASCII reaches it with fewer characters.
  if (Buffer.byteLength(diff) <= THREAD_ITEM_LIMITS.turnDiff) return { diff, cut: false }
  // A cut at a byte count can split a character or a line. Going back to the last newline removes
  // both remains; without a newline the diff becomes empty.
  const start = Buffer.from(diff).toString('utf8', 0, THREAD_ITEM_LIMITS.turnDiff)
  return { diff: start.slice(0, Math.max(0, start.lastIndexOf('\n'))), cut: true }
}

function newestOf({ items, older }: ThreadPage): ThreadPage {
  return { items: items.slice(-PAGE_ITEMS), older: older || items.length > PAGE_ITEMS }
}

async function historyBefore({ connection, follows, events }: T3Client, threadId: string, itemId: string) {
  const follow = follows.get(threadId)
  // The place is tied to the Follow's snapshot, or to sequence 0 when the thread isn't followed.
  const place = { v: 1, seq: follow?.snapshotSequence ?? 0, st: threadId, si: itemId, p: 0 }
  const cursor = Buffer.from(JSON.stringify(place)).toString('base64url')
  const { url, token } = connection.session
  const path = `api/orchestration/threads/${encodeURIComponent(threadId)}/history?cursor=${cursor}`
  const response = await fetch(t3Address(url, path), {
    headers: { authorization: `Bearer ${token}`, 'x-t3-orchestration-protocol': T3_PROTOCOL },
    signal: AbortSignal.timeout(HISTORY_TIMEOUT_MS),
  })
  if (!response.ok) {
    const reason = isRefusedStatus(response.status) ? 't3_auth' : 'rpc'
    throw new T3Error(reason, `T3 Code's history answered HTTP ${response.status}`)
  }
  const page = readHistoryPage(JSON.parse(events.redact(await response.text())))
  // The live context makes fetched items follow the same runs, requests and checkpoints as those
  // already shown.
  const items = shownItems(page.items, follow?.context ?? newThreadContext())
  follow?.remember(page.items, items)
  return { items, older: page.hasMoreHistory ?? false }
}

/** For a T3 Code whose history route fails. */
async function projectionBefore({ connection, follows }: T3Client, threadId: string, itemId: string) {
  const projection = await connection.projection(threadId)
  const all = shownItems(ownItems(projection), newThreadContext(projection))
  const place = all.findIndex((item) => item.itemId === itemId)
  // An unknown item gives -1, which becomes an empty page and not a slice from the end.
  const page = newestOf({ items: all.slice(0, Math.max(0, place)), older: false })
  const ids = new Set(page.items.map((item) => item.itemId))
  // Only the raw records behind this page are remembered, so raw and shown items stay in step.
  const raw = ownItems(projection).filter(({ id }) => ids.has(id))
  follows.get(threadId)?.remember(raw, page.items)
  return page
}
