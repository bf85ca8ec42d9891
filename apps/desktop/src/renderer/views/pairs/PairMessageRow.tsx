import { api } from '@varlo/backend/api'
import { memo } from 'react'
import { Tag } from '../../components/Chip'
import { Attachments } from '../../components/chat/attachments/Attachments'
import { MessageTime } from '../../components/chat/message/MessageHead'
import { Face, HarnessMark } from '../../components/Faces'
import { MessageBody } from '../../components/MessageBody'
import { PersonFace } from '../../components/pairs/PairFaces'
import { isOwnMessage } from '../../lib/pairs/pairMessages'
import { harnessOfLabel } from '../../lib/pairs/pairWords'
import type { Pair, PairMessage } from '../../lib/room/records'
import { useAccountAct } from '../../lib/session'
import '../../components/chat/message/Bubble.css'
import '../../components/chat/message/MessageRow.css'

const FACE_SIZE = 28

interface PairMessageRowProps {
  pair: Pick<Pair, 'people' | 'runs'>
  message: PairMessage
  continued: boolean
}

export const PairMessageRow = memo(function PairMessageRow({ pair, message, continued }: PairMessageRowProps) {
  const { messageId, seq, at, from, body, attachments } = message
  const isMine = isOwnMessage(pair, message)
  return (
    <article
      className="message pair-message"
      aria-label={from.name}
      data-message-id={messageId}
      data-seq={seq}
      data-continued={continued || undefined}
      data-right={isMine || undefined}
    >
      {!isMine && !continued && <AuthorFace pair={pair} from={from} />}
      <div className="message-column">
        {!continued && (
          <header className="message-head">
            {!isMine && <b className="cut">{from.name}</b>}
            <AuthorTag {...from} />
            <MessageTime at={at} />
          </header>
        )}
        {body.trim() !== '' && (
          <div className="bubble">
            <MessageBody format="markdown" body={body} />
          </div>
        )}
        {attachments && <PairFiles {...message} attachments={attachments} />}
      </div>
    </article>
  )
}, isSameRow)

/** Each answer of the room brings new objects, but a Pair's message never changes. */
function isSameRow(one: PairMessageRowProps, other: PairMessageRowProps): boolean {
  return (
    one.pair === other.pair && one.message.messageId === other.message.messageId && one.continued === other.continued
  )
}

function AuthorFace({ pair, from: { kind, id, name } }: Pick<PairMessageRowProps, 'pair'> & Pick<PairMessage, 'from'>) {
  if (kind === 'agent') return <Face who={{ name, kind }} size={FACE_SIZE} />
  if (kind === 'person') {
    return <PersonFace person={{ ...pair.people.find((person) => person.id === id), name }} size={FACE_SIZE} />
  }
  const harness = pair.runs.find((run) => run.id === id)?.harness ?? harnessOfLabel(name)
  return <HarnessMark harness={harness} size={FACE_SIZE} title={name} />
}

function AuthorTag({ kind, person }: PairMessage['from']) {
  if (!person) return null
  const { name } = person
  if (kind === 'agent') {
    return <Tag title={`An agent ${name} is accountable for. It can do at most what ${name} can.`}>Agent</Tag>
  }
  return (
    <Tag className="cut" title={`${name}'s run: ${name} answers for what it says.`}>
      Run, {name} answers for it
    </Tag>
  )
}

function PairFiles({ messageId, from, at, attachments }: Required<PairMessage>) {
  const askForLink = useAccountAct(api.pairs.attachmentLink)
  return (
    <Attachments
      attachments={attachments}
      from={{ name: from.name, at }}
      link={(attachmentIndex, download) => askForLink({ messageId, attachmentIndex, download })}
    />
  )
}
