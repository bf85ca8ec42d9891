/*
 * Checks which records and seen ids survive once a saved state outgrows its limits. Each case
 * spells its records as words, oldest first; they are registered in a memory, serialized and
 * pruned to three records and four seen ids. The expected strings join the ids in output order, so
 * "bax" also checks that deleted records precede living ones.
 */
import { expect, it } from 'vitest'
import { memoryOf, registerRecord, serializeState } from './memory'
import { pruneBoardSyncState } from './pruning'

/** "a" is a root, "a/x" its reply x, and "a-" a root that is deleted. */
function stateWith(words: string) {
  const memory = memoryOf()
  for (const id of ['stray', 'later']) memory.seenVarloIds.add(id)
  for (const word of words.split(' ')) {
    // Reversing puts the id first: "a/x" gives x with the parent a, while "a" leaves the parent
    // undefined.
    const [id = '', varloParentId] = word.replace('-', '').split('/').reverse()
    const texts = { author: '', lastZozuBody: '', lastBoardText: '' }
    const deleted = word.endsWith('-')
    registerRecord(memory, { boardMessageId: id, varloMessageId: id, varloParentId, origin: 'zozu', deleted, ...texts })
  }
  return serializeState(memory, { boardBase: 'b', boardChannel: 'c', varloChannelId: 'v' }, undefined)
}

it.each([
  ['the newest roots', 'a b c d d/x', 'bcd', 'ax'],
  ['a reply together with the placeholder of its root', 'a- a/x b c-', 'bax', 'c'],
  ['another reply where those two have no room', 'a- b c b/x a/y', 'bcx', 'ay'],
  ['deleted roots before deleted replies', 'a- b- b/x- c', 'abc', 'x'],
])('a full state file keeps %s', (_what, words, kept, evicted) => {
  const pruned = pruneBoardSyncState(stateWith(words), { maxRecords: 3, maxSeenIds: 4 })
  expect(pruned.records.map((record) => record.varloMessageId).join('')).toBe(kept)
  expect(pruned.evictedVarloIds.join('')).toBe(evicted)
  // The three kept ids are pinned, which leaves one of four places for the newest unpinned id, so
  // "stray" and "later" drop out.
  expect(pruned.seenVarloIds.toSorted()).toEqual([...kept, evicted.at(-1)].sort())
})
