import { isRecord } from '@varlo/protocol/isRecord'
import type { SentAs } from '../../../lib/chat/sentAs'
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
}

// With its target, or what was begun for one would go to another.
const CONTENT: BoxKind<Content> = {
  empty: { draft: NO_DRAFT },
  isEmpty: ({ draft }) => draft.text === '',
  read: (stored) => (isContent(stored) ? stored : undefined),
  join: ({ draft, pick }, since) => ({
    draft: { ...draft, text: joinTexts(draft.text, since.draft.text) },
    pick: pick ?? since.pick,
  }),
}

function isContent(value: unknown): value is Content {
  return isRecord(value) && isRecord(value.draft) && typeof value.draft.text === 'string'
}

export function unsentOf(memberId: MemberId): { draft: Store<InboxDraft>; pick: Store<SendTo | undefined> } {
  const content = unsentIn(memberId, 'inbox', CONTENT)
  return { draft: fieldOf(content, 'draft'), pick: fieldOf(content, 'pick') }
}

/** Who begins to write means the target that they see then. */
export function typedDraft(before: InboxDraft, text: string, toVell: Vell | null): InboxDraft {
  const isBegun = before.text.trim() !== ''
  return { ...before, text, forVell: isBegun ? before.forVell : (toVell ?? undefined) }
}
