import { isRecord } from '@varlo/protocol/isRecord'
import { useMemo, useSyncExternalStore } from 'react'
import { NO_WORDS, type Words } from '../../../lib/chat/unsentWords'
import { type BoxKind, joinTexts, unsentIn } from '../../../lib/preferences/unsent'
import type { Store } from '../../../lib/react/store'
import type { CommentPin, CommentThread, FileId, MemberId } from '../../../lib/room/records'

export interface NewComment extends Words {
  /** Where it stands in the file. */
  pin?: CommentPin
}

const NEW_COMMENT: BoxKind<NewComment> = {
  empty: NO_WORDS,
  isEmpty: ({ text }) => text === '',
  read: (stored) => (isNewComment(stored) ? stored : undefined),
  join: (earlier, since) => ({ pin: since.pin ?? earlier.pin, text: joinTexts(earlier.text, since.text) }),
}

function isNewComment(value: unknown): value is NewComment {
  if (!isRecord(value) || typeof value.text !== 'string') return false
  return value.pin === undefined || (isRecord(value.pin) && typeof value.pin.kind === 'string')
}

export function unsentComment(me: MemberId, fileId: FileId | undefined): Store<NewComment> {
  return unsentIn(me, `comment ${fileId}`, NEW_COMMENT)
}

interface Reply extends Words {
  /** As it was: a teammate may resolve or delete it meanwhile. */
  thread: CommentThread
}

type Replies = Record<string, Reply>

const REPLIES: BoxKind<Replies> = {
  empty: {},
  isEmpty: (replies) => Object.keys(replies).length === 0,
  read: (stored) => (isReplies(stored) ? stored : undefined),
  join: (earlier, since) => ({ ...earlier, ...since }),
}

function isReplies(value: unknown): value is Replies {
  const isReply = (reply: unknown) =>
    isRecord(reply) && typeof reply.text === 'string' && isRecord(reply.thread) && isRecord(reply.thread.author)
  return isRecord(value) && Object.values(value).every(isReply)
}

const repliesIn = (me: MemberId, fileId: FileId | undefined) => unsentIn(me, `replies ${fileId}`, REPLIES)

/** What stands in a comment's reply box. */
export function unsentReply(me: MemberId, fileId: FileId | undefined, thread: CommentThread): Store<Words> {
  const replies = repliesIn(me, fileId)
  return {
    read: () => replies.read()[thread.commentId] ?? NO_WORDS,
    write({ text, sentAs }) {
      const { [thread.commentId]: _before, ...others } = replies.read()
      replies.write(text === '' ? others : { ...others, [thread.commentId]: { text, sentAs, thread } })
    },
    subscribe: replies.subscribe,
  }
}

/** The comments in whose reply box something stands. The same list until another joins or leaves it. */
export function useUnsentReplies(me: MemberId, fileId: FileId | undefined): CommentThread[] {
  const replies = repliesIn(me, fileId)
  const ids = useSyncExternalStore(replies.subscribe, () => Object.keys(replies.read()).join(' '))
  return useMemo(() => ids.split(' ').flatMap((id) => replies.read()[id]?.thread ?? []), [ids, replies])
}
