import type { Id } from '@varlo/backend/dataModel'
import { type Draft, putBack } from '@varlo/backend/lib/mentions'
import { isRecord } from '@varlo/protocol/isRecord'
import type { SentAs } from '../../lib/chat/sentAs'
import { localStore } from '../../lib/preferences/storage'
import { readStoredJson } from '../../lib/preferences/storedJson'
import { sendFrom } from '../../lib/preferences/unanswered'
import { type BoxKind, unsentIn } from '../../lib/preferences/unsent'
import { createStore, fieldOf, type Store } from '../../lib/react/store'
import type { MentionRef } from '../TaskPicker'
import type { PendingFile } from './useUploads'

export interface BoxDraft extends Draft {
  format: 'markdown' | 'html'
  refs: MentionRef[]
  alsoSend: boolean
  /** Given once it was sent, and came back. */
  sentAs?: SentAs
}

export interface Box {
  draft: Store<BoxDraft>
  files: Store<PendingFile[]>
  /** The last of its sends. Each waits for the one before. */
  queue: Promise<void>
  /** Sent, but without an answer yet. */
  unanswered: Store<BoxDraft[]>
  /** Empties the box. Call what it gives with whether the room has taken what was sent. */
  send(sent: BoxDraft): (isTaken: boolean) => void
}

interface Content {
  draft: BoxDraft
  unanswered: BoxDraft[]
}

// Earlier builds kept there what got no answer.
const OLD_KEY = 'varlo.unanswered.'

export const EMPTY_DRAFT: BoxDraft = { body: '', picks: [], format: 'markdown', refs: [], alsoSend: false }

const CONTENT: BoxKind<Content> = {
  empty: { draft: EMPTY_DRAFT, unanswered: [] },
  isEmpty: ({ draft, unanswered }) => isUntouched(draft) && unanswered.length === 0,
  /** Begins with what the last window sent and got no answer to. */
  read(stored) {
    if (!isRecord(stored)) return undefined
    const draft = isBoxDraft(stored.draft) ? stored.draft : EMPTY_DRAFT
    return { draft: withUnanswered(stored.unanswered, draft), unanswered: [] }
  },
  join: (earlier, since) => ({ ...since, draft: withRefused(earlier.draft, since.draft) }),
}

const boxes = new Map<string, Box>()

export function boxFor(memberId: Id<'members'>, placeId: Id<'channels'> | Id<'messages'>): Box {
  const key = `${memberId} ${placeId}`
  const box = boxes.get(key) ?? newBox(unsentIn(memberId, `message ${placeId}`, CONTENT), OLD_KEY + key)
  boxes.set(key, box)
  return box
}

/** The words alone. */
export function unsentBody(...place: Parameters<typeof boxFor>): Store<string> {
  const { draft } = boxFor(...place)
  return { ...fieldOf(draft, 'body'), write: (body) => draft.write({ ...EMPTY_DRAFT, body }) }
}

function newBox(content: Store<Content>, oldKey: string): Box {
  const draft = fieldOf(content, 'draft')
  const old = readStoredJson(oldKey)
  if (old) {
    draft.write(withUnanswered(old, draft.read()))
    localStore.remove(oldKey)
  }

  return {
    draft,
    files: createStore<PendingFile[]>([]),
    queue: Promise.resolve(),
    unanswered: fieldOf(content, 'unanswered'),
    send: (sent) => sendFrom(content, sent, { empty: EMPTY_DRAFT, withRefused }),
  }
}

function withUnanswered(stored: unknown, draft: BoxDraft): BoxDraft {
  const left = Array.isArray(stored) ? stored.filter(isBoxDraft) : []
  return left.reduceRight((now, sent) => withRefused(sent, now), draft)
}

function isBoxDraft(value: unknown): value is BoxDraft {
  return isRecord(value) && typeof value.body === 'string' && Array.isArray(value.picks) && Array.isArray(value.refs)
}

function isUntouched({ body, format, refs, alsoSend }: BoxDraft): boolean {
  return body === '' && refs.length === 0 && !alsoSend && format === 'markdown'
}

/** A refused draft, ahead of whatever the box holds by now. */
function withRefused(sent: BoxDraft, now: BoxDraft): BoxDraft {
  if (isUntouched(now)) return sent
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
