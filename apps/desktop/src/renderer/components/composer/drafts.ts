import type { Id } from '@varlo/backend/dataModel'
import { type Draft, putBack } from '@varlo/backend/lib/mentions'
import { isRecord } from '@varlo/protocol/isRecord'
import { localStore } from '../../lib/preferences/storage'
import { readStoredJson } from '../../lib/preferences/storedJson'
import { createStore, type Store } from '../../lib/react/store'
import type { MentionRef } from '../TaskPicker'
import type { PendingFile } from './useUploads'

export interface BoxDraft extends Draft {
  format: 'markdown' | 'html'
  refs: MentionRef[]
  alsoSend: boolean
}

export interface Box {
  draft: Store<BoxDraft>
  files: Store<PendingFile[]>
  /** The last of its sends. Each waits for the one before. */
  queue: Promise<void>
  /** Sent a while ago without an answer, and kept on this computer: the window may close before the room is back. */
  unanswered: Store<BoxDraft[]>
  /** Call what it gives once the answer is there. */
  awaitAnswer(sent: BoxDraft): () => void
}

const UNANSWERED_KEY = 'varlo.unanswered.'
// Most answers come sooner, and leave nothing to write.
const ANSWER_SOON_MS = 1000

export const EMPTY_DRAFT: BoxDraft = { body: '', picks: [], format: 'markdown', refs: [], alsoSend: false }

// Outside the views, so that a look at another channel loses no half sentence, attached file or refused message.
const boxes = new Map<string, Box>()

export function boxFor(memberId: Id<'members'>, placeId: Id<'channels'> | Id<'messages'>): Box {
  const key = `${memberId} ${placeId}`
  const box = boxes.get(key) ?? newBox(UNANSWERED_KEY + key)
  boxes.set(key, box)
  return box
}

/** Begins with what the last window sent and got no answer to. */
function newBox(storageKey: string): Box {
  const stored = readStoredJson(storageKey)
  const left = Array.isArray(stored) ? stored.filter(isBoxDraft) : []
  const draft = createStore(left.reduceRight((now, sent) => withRefused(sent, now), EMPTY_DRAFT))
  // From its first change on it is a draft like any other.
  const stop = draft.subscribe(() => {
    stop()
    localStore.remove(storageKey)
  })

  const unanswered = createStore<BoxDraft[]>([])
  unanswered.subscribe(() => {
    if (unanswered.read().length > 0) localStore.write(storageKey, JSON.stringify(unanswered.read()))
    else localStore.remove(storageKey)
  })

  return {
    draft,
    files: createStore<PendingFile[]>([]),
    queue: Promise.resolve(),
    unanswered,
    awaitAnswer(sent) {
      const timer = setTimeout(() => unanswered.write([...unanswered.read(), sent]), ANSWER_SOON_MS)
      return () => {
        clearTimeout(timer)
        const others = unanswered.read().filter((other) => other !== sent)
        if (others.length < unanswered.read().length) unanswered.write(others)
      }
    },
  }
}

function isBoxDraft(value: unknown): value is BoxDraft {
  return isRecord(value) && typeof value.body === 'string' && Array.isArray(value.picks) && Array.isArray(value.refs)
}

/** A refused draft, ahead of whatever the box holds by now. */
export function withRefused(sent: BoxDraft, now: BoxDraft): BoxDraft {
  return {
    ...(sent.body === '' ? now : putBack(sent, now)),
    format: sent.format === 'html' ? 'html' : now.format,
    refs: withRefs(sent.refs, now.refs),
    alsoSend: sent.alsoSend || now.alsoSend,
  }
}

export function withRefs(refs: MentionRef[], added: MentionRef[]): MentionRef[] {
  return [...refs, ...added.filter(({ id }) => !refs.some((ref) => ref.id === id))]
}
