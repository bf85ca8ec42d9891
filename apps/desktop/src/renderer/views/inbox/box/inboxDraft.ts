import { isRecord } from '@varlo/protocol/isRecord'
import type { SentAs } from '../../../lib/chat/sentAs'
import { sendFrom } from '../../../lib/preferences/unanswered'
import { type BoxKind, joinTexts, unsentIn } from '../../../lib/preferences/unsent'
import { fieldOf, type Store } from '../../../lib/react/store'
import type { MemberId, Vell } from '../../../lib/room/records'
import type { SendTo } from '../../../lib/work/inboxSend'

/** What stands in the Inbox's box. */
export interface InboxDraft {
  text: string
  /** Whom it was begun for, in private. The words may go to nobody else unasked. */
  forVell?: Pick<Vell, 'memberId' | 'name'>
  /** Given once it was sent, and came back. */
  sentAs?: SentAs
}

export const NO_DRAFT: InboxDraft = { text: '' }

interface Content {
  draft: InboxDraft
  /** Where it goes, once the person has chosen that. */
  pick?: SendTo
  /** Sent, but without an answer yet. */
  unanswered: InboxDraft[]
}

// With its target, or what was begun for one would go to another.
const CONTENT: BoxKind<Content> = {
  empty: { draft: NO_DRAFT, unanswered: [] },
  isEmpty: ({ draft, unanswered }) => draft.text === '' && unanswered.length === 0,
  read(stored) {
    if (!isContent(stored)) return undefined
    const { draft, unanswered = [] } = stored
    return { ...stored, draft: unanswered.reduceRight((now, sent) => withRefused(sent, now), draft), unanswered: [] }
  },
  join: (earlier, since) => ({
    ...since,
    draft: withRefused(earlier.draft, since.draft),
    pick: earlier.pick ?? since.pick,
  }),
}

function isContent(value: unknown): value is Omit<Content, 'unanswered'> & Partial<Content> {
  if (!isRecord(value) || !isDraft(value.draft)) return false
  return value.unanswered === undefined || (Array.isArray(value.unanswered) && value.unanswered.every(isDraft))
}

function isDraft(value: unknown): value is InboxDraft {
  return isRecord(value) && typeof value.text === 'string'
}

export interface InboxUnsent {
  draft: Store<InboxDraft>
  pick: Store<SendTo | undefined>
  /** Empties the box. Call what it gives with whether the room has taken what was sent. */
  send(sent: InboxDraft): (isTaken: boolean) => void
}

export function unsentOf(memberId: MemberId): InboxUnsent {
  const content = unsentIn(memberId, 'inbox', CONTENT)
  return {
    draft: fieldOf(content, 'draft'),
    pick: fieldOf(content, 'pick'),
    send: (sent) => sendFrom(content, sent, { empty: NO_DRAFT, withRefused }),
  }
}

/** What came back, ahead of whatever the box holds by now. */
function withRefused(sent: InboxDraft, now: InboxDraft): InboxDraft {
  return { ...sent, text: joinTexts(sent.text, now.text) }
}

/** Who begins to write means the target that they see then. */
export function typedDraft(before: InboxDraft, text: string, toVell: Vell | null): InboxDraft {
  const isBegun = before.text.trim() !== ''
  return { text, forVell: isBegun ? before.forVell : (toVell ?? undefined) }
}
