import type { Vell } from '../../../lib/room/records'

/** What stands in the Inbox's box. */
export interface InboxDraft {
  text: string
  /** Whom it was begun for, in private. The words may go to nobody else unasked. */
  forVell?: Pick<Vell, 'memberId' | 'name'>
}

export const NO_DRAFT: InboxDraft = { text: '' }

/** Who begins to write means the target that they see then. */
export function typedDraft(before: InboxDraft, text: string, toVell: Vell | null): InboxDraft {
  const isBegun = before.text.trim() !== ''
  return { text, forVell: isBegun ? before.forVell : (toVell ?? undefined) }
}
