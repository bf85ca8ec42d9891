import { decodeMentions } from '../../../lib/chat'
import { fullTime, gutterTime, timeOfDay } from '../../../lib/chat/messageTimes'
import { useNav } from '../../../lib/navigation/nav'
import { useToday } from '../../../lib/react/useToday'
import type { Message } from '../../../lib/room/records'
import { formatTime } from '../../../lib/words/format'
import { Tag } from '../../Chip'
import { HarnessMark } from '../../Faces'
import { Icon } from '../../Icon'
import { ConversationFace } from '../ConversationFace'
import { lookUpIn, type RowProps } from './row'

const FACE_SIZE = 28

export function MessageFace({ message: { author, asRun, postedAt }, continued }: RowProps) {
  if (continued) return <MessageTime at={postedAt} format={gutterTime} />
  if (asRun) return <HarnessMark harness="run" size={FACE_SIZE} title={asRun.label} />
  return <ConversationFace member={author} size={FACE_SIZE} />
}

/** Above a reply that was also posted in the channel. */
export function ThreadLine({ message, names, onReply }: RowProps) {
  const { threadOf } = message
  if (!threadOf || !onReply) return null
  return (
    <button
      type="button"
      className="message-line message-thread"
      title="Open the thread"
      onClick={() => onReply(message)}
    >
      <Icon name="reply" />
      <span className="cut">
        Replied to a thread: <b>{threadOf.author.name}</b>{' '}
        {threadOf.excerpt ? decodeMentions(threadOf.excerpt, lookUpIn(names)) : 'Message deleted'}
      </span>
    </button>
  )
}

export function MessageHead({ message, runTask, dayShown, inPins, isOnRight }: RowProps & { isOnRight: boolean }) {
  const { author, asRun, postedAt } = message
  const pinned = inPins ? undefined : message.pinned
  return (
    <header className="message-head">
      {asRun && <RunName run={asRun} author={author} task={runTask} />}
      {!asRun && !isOnRight && <b className="cut">{author.name}</b>}
      {!asRun && author.kind === 'agent' && <Tag title={agentLimit(author.addedBy?.name)}>Agent</Tag>}
      <MessageTime at={postedAt} format={dayShown ? timeOfDay : undefined} />
      {pinned && (
        <Tag className="message-pinned" title={`Pinned by ${pinned.by.name}`}>
          <Icon name="pushpin" size={12} />
          Pinned
        </Tag>
      )}
    </header>
  )
}

export function MessageTime({ at, format = formatTime }: { at: number; format?: (at: number) => string }) {
  useToday()
  return <time title={fullTime(at)}>{format(at)}</time>
}

type RunNameProps = { run: NonNullable<Message['asRun']>; author: Message['author']; task?: string }

function RunName({ run, author: { name, kind, addedBy }, task }: RunNameProps) {
  const nav = useNav()
  // Every agent was added by someone: this is a machine's own voice.
  const isMachine = kind === 'agent' && !addedBy
  return (
    <>
      <button
        type="button"
        className="message-run cut"
        title="Open the run"
        onClick={() => nav.openRun({ runId: run.runId })}
      >
        <b>{run.label}</b>
      </button>
      {isMachine ? (
        <Tag className="cut" title={`It was shared from ${name} itself, so it speaks for nobody.`}>
          Run on {name}
        </Tag>
      ) : (
        <Tag className="cut" title={`${name} drove this run when it posted, so they answer for what it says.`}>
          Run, {name} answers for it
        </Tag>
      )}
      {task && <Tag className="cut">· {task}</Tag>}
    </>
  )
}

function agentLimit(addedBy: string | undefined): string {
  if (!addedBy) return 'Agents can do at most what the person who added them can.'
  return `Agent, added by ${addedBy}. It can do at most what ${addedBy} can.`
}
