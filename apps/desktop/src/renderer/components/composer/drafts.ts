import type { Id } from '@varlo/backend/dataModel'
import { type Draft, putBack } from '@varlo/backend/lib/mentions'
import { createStore, type Store } from '../../lib/drawing/store'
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
}

export const EMPTY_DRAFT: BoxDraft = { body: '', picks: [], format: 'markdown', refs: [], alsoSend: false }

// Outside the views, so that a look at another channel loses no half sentence, attached file or refused message.
const boxes = new Map<string, Box>()

export function boxFor(memberId: Id<'members'>, placeId: Id<'channels'> | Id<'messages'>): Box {
  const key = `${memberId} ${placeId}`
  const box = boxes.get(key) ?? {
    draft: createStore(EMPTY_DRAFT),
    files: createStore<PendingFile[]>([]),
    queue: Promise.resolve(),
  }
  boxes.set(key, box)
  return box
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
