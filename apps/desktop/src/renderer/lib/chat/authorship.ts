import type { Message } from '../room/records'

type Authored = Pick<Message, 'asRun'> & { author: { memberId: string } }

/** A run posts under the name of whoever drives it, but they didn't write what it says. */
export function wroteIt(message: Authored, memberId: string): boolean {
  return message.author.memberId === memberId && !message.asRun
}

export function speakerOf(message: Pick<Message, 'asRun' | 'author'>): string {
  return message.asRun?.label ?? message.author.name
}

/** What the Up key edits. While an older stretch is on screen, its newest message is not the person's last. */
export function lastEditable<Row extends Authored & Pick<Message, 'system' | 'deletedAt'>>(
  messages: readonly Row[],
  me: string,
  mode: string,
): Row | undefined {
  if (mode !== 'live') return undefined
  return messages.findLast((message) => wroteIt(message, me) && !message.system && !message.deletedAt)
}

export interface Reader {
  memberId: string
  isAdmin: boolean
}

export function rightsOver({ author, pinned }: Pick<Message, 'author' | 'pinned'>, { memberId, isAdmin }: Reader) {
  const isAuthor = author.memberId === memberId
  return {
    mayEdit: isAuthor,
    mayDelete: isAuthor || isAdmin || author.addedBy?.memberId === memberId,
    mayUnpin: pinned !== undefined && (isAdmin || pinned.by.memberId === memberId),
  }
}
