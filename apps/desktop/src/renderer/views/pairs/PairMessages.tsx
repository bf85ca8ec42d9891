import { plainWords } from '@varlo/backend/lib/plainWords'
import { useCallback, useMemo, useState } from 'react'
import { VellMascot } from '../../characters/VellMascot'
import { Button } from '../../components/Button'
import { ListPlace } from '../../components/chat/list/listPlace'
import { RowList } from '../../components/chat/list/RowList'
import { HarnessMark } from '../../components/Faces'
import { PairFaces } from '../../components/pairs/PairFaces'
import { saidLine, useSaidArrivals } from '../../lib/chat/useSaidArrivals'
import { hasEnded, othersOf, pairTitle } from '../../lib/pairs'
import { continuesFrom, isOwnMessage } from '../../lib/pairs/pairMessages'
import { PAIR_PRIVACY } from '../../lib/pairs/pairWords'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { Pair, PairMessage } from '../../lib/room/records'
import { PairMessageRow } from './PairMessageRow'
import { type LoadedMessages, MESSAGES_PAGE, usePairMessages } from './usePairMessages'

const LOAD_WITHIN_HEIGHTS = 1.5

export function PairMessages({ pair }: { pair: Pair }) {
  const loaded = usePairMessages(pair)
  const { messages, older, loadOlder } = loaded
  const [place] = useState(() => new ListPlace())
  const rows = useMemo(() => toRows(messages ?? []), [messages])
  useSaidArrivals(messages, (message) =>
    isOwnMessage(pair, message) ? undefined : saidLine(message.from.name, plainWords(message.body)),
  )
  const present = useSteadyValue({ people: pair.people, runs: pair.runs })
  const draw = useCallback(
    ({ message, continued }: (typeof rows)[number]) => (
      <PairMessageRow pair={present} message={message} continued={continued} />
    ),
    [present],
  )

  function loadNearTop() {
    const list = place.element
    const isNearTop = list && !place.isAtEnd && list.scrollTop < LOAD_WITHIN_HEIGHTS * list.clientHeight
    if (isNearTop && older === 'more') loadOlder()
  }

  return (
    <RowList
      place={place}
      label="Messages"
      rows={rows}
      draw={draw}
      onShown={loadNearTop}
      onFocusLost={() => place.element?.focus()}
    >
      {older === 'none' ? <PairBeginning pair={pair} /> : <Older {...loaded} />}
      {!messages && (
        <div className="conversation-loading" role="status">
          <VellMascot size={44} />
          Loading…
        </div>
      )}
      {messages?.length === 0 && <p className="pair-nothing hush">No messages yet.</p>}
    </RowList>
  )
}

function toRows(messages: PairMessage[]) {
  return messages.map((message, index) => ({
    id: message.messageId,
    block: Math.floor(message.number / MESSAGES_PAGE),
    message,
    continued: continuesFrom(messages[index - 1], message),
  }))
}

function Older({ older, unreadAbove, loadOlder }: LoadedMessages) {
  if (older === 'loading') return <div className="conversation-older">Loading older messages…</div>
  return (
    <div className="conversation-older">
      {unreadAbove && 'More unread messages above.'}
      <Button small onClick={loadOlder}>
        {unreadAbove ? 'Load' : 'Show older messages'}
      </Button>
    </div>
  )
}

function PairBeginning({ pair }: { pair: Pair }) {
  return (
    <div className="conversation-start">
      <PairFaces pair={pair} size={othersOf(pair).length === 1 ? 64 : 40} />
      <p className="conversation-start-name">{pairTitle(pair)}</p>
      {!hasEnded(pair) &&
        pair.runs.map(({ id, harness, label }) => (
          <p key={id} className="pair-run">
            <HarnessMark harness={harness} state="working" size={20} />
            {label}
          </p>
        ))}
      <p className="hush">{PAIR_PRIVACY}</p>
    </div>
  )
}
