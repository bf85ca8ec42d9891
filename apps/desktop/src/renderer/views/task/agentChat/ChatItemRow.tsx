import { Tag } from '../../../components/Chip'
import { AgentResults } from '../../../components/chat/agents/AgentResults'
import { ConversationFace } from '../../../components/chat/ConversationFace'
import { MessageTime } from '../../../components/chat/message/MessageHead'
import { useMemberNames } from '../../../components/chat/useMemberNames'
import { Icon } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import { MessageBody } from '../../../components/MessageBody'
import { StateIcon } from '../../../components/StateIcon'
import { useNav } from '../../../lib/navigation/nav'
import { useSession } from '../../../lib/session'
import type { ChatItem } from './chatItems'
import '../../../components/chat/message/Bubble.css'

interface ChatItemRowProps<Kind = ChatItem['kind']> {
  item: ChatItem & { kind: Kind }
  before: ChatItem | undefined
  /** It belongs to the conversation's latest run. */
  isLatest: boolean
}

export function ChatItemRow({ item, ...rest }: ChatItemRowProps) {
  if (item.kind === 'sent') return <SentRow item={item} {...rest} />
  if (item.kind === 'answer') return <AnswerRow item={item} {...rest} />
  const { text, tone } = item
  return (
    <li className="agent-chat-line" data-tone={tone}>
      {tone === 'working' ? <StateIcon state="working" /> : <Icon name={tone === 'warn' ? 'alert' : 'terminal'} />}
      <span className="cut" title={text}>
        {text}
      </span>
      <DetailsButton item={item} />
    </li>
  )
}

function SentRow({ item: { by, at, text, sending, run }, before }: ChatItemRowProps<'sent'>) {
  const isOwn = by.memberId === useSession().me.memberId
  const continues = before?.kind === 'sent' && before.by.memberId === by.memberId
  return (
    <li className="agent-chat-turn" data-own={isOwn || undefined} data-continued={continues || undefined}>
      {!isOwn && !continues && <ConversationFace member={by} size={28} />}
      <div>
        {!continues && (
          <header>
            {!isOwn && <b className="cut">{by.name}</b>}
            <MessageTime at={at} />
          </header>
        )}
        <Words text={text} />
        {sending && <p className="help">Sending to {run.a2a.agent.name}…</p>}
      </div>
    </li>
  )
}

function AnswerRow({ item, before, isLatest }: ChatItemRowProps<'answer'>) {
  const { at, text, artifacts, asking, run } = item
  const { agent } = run.a2a
  const continues = before?.kind === 'answer'
  return (
    <li className="agent-chat-turn" data-answer data-continued={continues || undefined}>
      {!continues && <ConversationFace member={agent} size={28} />}
      <div>
        {!continues && (
          <header>
            <b className="cut">{agent.name}</b>
            <Tag>Agent</Tag>
            <MessageTime at={at} />
            <DetailsButton item={item} />
          </header>
        )}
        {text && <Words text={text} />}
        <AgentResults artifacts={artifacts} />
        {asking && isLatest && (
          <p className="agent-chat-asking">
            <StateIcon state="waiting" />
            <b>{run.canReply ? `${agent.name} is waiting for your reply` : `${agent.name} is waiting for a reply`}</b>
          </p>
        )}
      </div>
    </li>
  )
}

function Words({ text }: { text: string }) {
  const mentions = useMemberNames(text)
  return (
    <div className="bubble">
      <MessageBody format="markdown" body={text} mentions={mentions} />
    </div>
  )
}

function DetailsButton({ item: { run } }: { item: ChatItem }) {
  const nav = useNav()
  return <IconButton small icon="terminal" label="Run details" onClick={() => nav.openRun({ runId: run.runId })} />
}
