import { FaceStack, HarnessMark } from '../../Faces'
import { Icon } from '../../Icon'
import { TimeText } from '../../TimeText'
import { ConversationFace } from '../ConversationFace'
import type { RowProps } from './row'

export function RepliesButton({ message, newReplies, hasRepliesPastRead, onReply }: RowProps) {
  const { replyCount, repliers, hasRunReply, lastReplyAt } = message
  if (!onReply || replyCount === 0) return null
  const news = newReplies?.count ? `${newReplies.count}${newReplies.more ? '+' : ''} new` : hasRepliesPastRead && 'New'
  return (
    <button type="button" className="message-replies" onClick={() => onReply(message)}>
      <span aria-hidden>
        {repliers.length === 0 && !hasRunReply && <Icon name="reply" />}
        <FaceStack>
          {repliers.map((replier) => (
            <ConversationFace key={replier.memberId} member={replier} size={18} />
          ))}
          {hasRunReply && <HarnessMark harness="run" size={18} title="A run" />}
        </FaceStack>
      </span>
      <span className="link">
        {replyCount} {replyCount === 1 ? 'reply' : 'replies'}
      </span>{' '}
      {lastReplyAt && (
        <span className="hush cut">
          Last reply <TimeText at={lastReplyAt} />
        </span>
      )}{' '}
      {news && <span className="message-news">{news}</span>}
    </button>
  )
}
