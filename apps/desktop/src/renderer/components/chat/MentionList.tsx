import { Fragment } from 'react'
import type { MentionOption } from '../../lib/chat'
import { useSession } from '../../lib/session'
import { Tag } from '../Chip'
import { HarnessMark } from '../Faces'
import { Icon } from '../Icon'
import { ConversationFace } from './ConversationFace'
import '../Menu.css'

const FACE_SIZE = 24
const TITLE_HEIGHT = 30

interface MentionListProps {
  id: string
  options: MentionOption[]
  active: number
  onPoint: (index: number) => void
  onPick: (option: MentionOption) => void
}

/** The focus stays in the text box, which also takes the keys. */
export function MentionList({ id, options, active, onPoint, onPick }: MentionListProps) {
  return (
    <div
      ref={chooseSide}
      id={id}
      className="menu mention-list"
      role="listbox"
      aria-label="Mention someone"
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
    >
      {options.map((option, index) => (
        <Fragment key={keyOf(option)}>
          {titleOf(option) !== titleOf(options[index - 1]) && <p className="menu-label">{titleOf(option)}</p>}
          {/* biome-ignore lint/a11y: see above */}
          <div
            ref={index === active ? bringIntoView : undefined}
            id={`${id}-${index}`}
            className="menu-item"
            role="option"
            aria-selected={index === active}
            data-highlighted={index === active || undefined}
            onPointerMove={() => onPoint(index)}
            onClick={() => onPick(option)}
          >
            <OptionWords option={option} />
          </div>
        </Fragment>
      ))}
    </div>
  )
}

function OptionWords({ option }: { option: MentionOption }) {
  const { name, detail } =
    option.kind === 'everyone' ? { name: 'everyone', detail: 'Everyone in this channel' } : option
  return (
    <>
      <OptionFace option={option} />
      <b className="cut">{name}</b>
      {option.kind === 'member' && option.agent && <Tag>Agent</Tag>}
      {detail && <span className="small hush grow cut">{detail}</span>}
    </>
  )
}

function OptionFace({ option }: { option: MentionOption }) {
  const { members } = useSession()
  const member = option.kind === 'member' && members.find(({ memberId }) => memberId === option.memberId)
  return (
    <span className="mention-face" aria-hidden>
      {option.kind === 'everyone' && <Icon name="at" size={16} />}
      {option.kind === 'run' && <HarnessMark harness="run" size={FACE_SIZE} />}
      {member && <ConversationFace member={member} size={FACE_SIZE} />}
    </span>
  )
}

function keyOf(option: MentionOption): string {
  if (option.kind === 'everyone') return option.kind
  return option.kind === 'run' ? option.runId : option.memberId
}

function titleOf(option: MentionOption | undefined): string | undefined {
  return option && (option.kind === 'run' ? 'Live runs' : 'Members')
}

/** Near the top of a list of messages there is no room above an editor. */
function chooseSide(list: HTMLElement | null): void {
  const top = list?.closest('[data-message-list]')?.getBoundingClientRect().top ?? 0
  list?.toggleAttribute('data-below', list.getBoundingClientRect().top < top)
}

/** Moves only the list itself: `scrollIntoView` would move the messages behind it too. */
function bringIntoView(row: HTMLElement | null): void {
  const list = row?.parentElement
  if (!row || !list) return
  const lowest = row.offsetTop + row.offsetHeight - list.clientHeight
  list.scrollTop = Math.min(Math.max(list.scrollTop, lowest), row.offsetTop - TITLE_HEIGHT)
}
