import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Empty } from '../../components/Empty'
import { PairFaces } from '../../components/pairs/PairFaces'
import { TitleRow } from '../../components/TitleRow'
import { hasEnded, isAlone, isYou, pairTitle } from '../../lib/pairs'
import { liveLine, pairEndedLine, thePair } from '../../lib/pairs/pairWords'
import type { PairId } from '../../lib/room/records'
import { useSoftAccountQuery } from '../../lib/session'
import { PairCodePop } from './PairCodePop'
import { PairComposer } from './PairComposer'
import { PairMessages } from './PairMessages'
import { PairPeople } from './PairPeople'
import './pairs.css'

interface PairConversationProps {
  pairId: PairId
  /** Opens with a fresh code showing. */
  showCode?: boolean
  onLeft: () => void
}

export function PairConversation({ pairId, showCode = false, onLeft }: PairConversationProps) {
  // Whoever leaves must not be told that they are no longer in it.
  const [isLeaving, setLeaving] = useState(false)
  const [isCodeOpen, setCodeOpen] = useState(showCode)
  const pair = useSoftAccountQuery(api.pairs.get, isLeaving ? 'skip' : { pairId })

  if (pair === undefined) return <TitleRow title="Loading…" ruled />
  if (pair === null) {
    return (
      <>
        <TitleRow title="Pair" ruled />
        <Empty>You're no longer in this Pair.</Empty>
      </>
    )
  }

  return (
    <>
      <TitleRow
        ruled
        lead={<PairFaces pair={pair} size={24} />}
        title={
          <>
            <span className="unseen">{isAlone(pair) ? 'Pair: ' : 'Pair with '}</span>
            {pairTitle(pair)}
          </>
        }
        beside={<span className="pair-live small hush">{hasEnded(pair) ? 'Ended' : liveLine(pair)}</span>}
      >
        {!hasEnded(pair) && <PairCodePop pairId={pairId} open={isCodeOpen} onOpenChange={setCodeOpen} />}
        <PairPeople pair={pair} onLeaving={() => setLeaving(true)} onLeft={onLeft} onStay={() => setLeaving(false)} />
      </TitleRow>
      <PairMessages pair={pair} />
      {hasEnded(pair) ? (
        <p className="pair-ended" role="status">
          {pairEndedLine(pair)}
        </p>
      ) : (
        <PairComposer
          pairId={pairId}
          me={pair.people.find(isYou)?.id}
          placeholder={`Message ${thePair(pair)}`}
          autoFocus={!showCode}
        />
      )}
    </>
  )
}
