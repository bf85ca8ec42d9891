import { createStore, type Store } from '../../../lib/react/store'
import type { MemberId, Vell } from '../../../lib/room/records'
import type { SendTo } from '../../../lib/work/inboxSend'

/** What stands in the Inbox's box. */
export interface InboxDraft {
  text: string
  /** Whom it was begun for, in private. The words may go to nobody else unasked. */
  forVell?: Pick<Vell, 'memberId' | 'name'>
}

export const NO_DRAFT: InboxDraft = { text: '' }

interface Unsent {
  draft: Store<InboxDraft>
  /** Where it goes, once the person has chosen that. */
  pick: Store<SendTo | undefined>
}

// Outside the view, so that a look at another loses no half sentence, and none then goes to someone else.
const boxes = new Map<MemberId, Unsent>()

export function unsentOf(memberId: MemberId): Unsent {
  const unsent = boxes.get(memberId) ?? {
    draft: createStore(NO_DRAFT),
    pick: createStore<SendTo | undefined>(undefined),
  }
  boxes.set(memberId, unsent)
  return unsent
}

/** Who begins to write means the target that they see then. */
export function typedDraft(before: InboxDraft, text: string, toVell: Vell | null): InboxDraft {
  const isBegun = before.text.trim() !== ''
  return { text, forVell: isBegun ? before.forVell : (toVell ?? undefined) }
}
