import { memo } from 'react'
import { Heading } from '../../components/Heading'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import { MorePairs } from '../../components/pairs/MorePairs'
import { PairFaces } from '../../components/pairs/PairFaces'
import { Row } from '../../components/Row'
import { Tip } from '../../components/Tip'
import { hasEnded, hasUnread, type PairList, pairTitle, usePairStartButton } from '../../lib/pairs'
import { useSteadyHandler } from '../../lib/react/useSteady'
import type { Pair, PairId } from '../../lib/room/records'

interface PairsNavProps extends PairList {
  /** Only the rows, each marked as a Pair: for a list that has its own heading, and other conversations with the same people. */
  bare?: boolean
  currentPairId: PairId | undefined
  onOpen: (pairId: PairId) => void
}

export function PairsNav({ bare, pairs, more, currentPairId, onOpen }: PairsNavProps) {
  const open = useSteadyHandler(onOpen)
  const [fromHeading, fromRow] = [usePairStartButton(), usePairStartButton()]
  return (
    <>
      {!bare && (
        <Heading actions={<IconButton small icon="plus" label="Start or join a Pair" {...fromHeading} />}>
          Pairs
        </Heading>
      )}
      {!bare && pairs?.length === 0 && (
        <Row icon="link" tone="quiet" {...fromRow}>
          Pair with someone's run
        </Row>
      )}
      {pairs?.map((pair) => (
        <PairRow key={pair.pairId} pair={pair} isMarked={bare} current={pair.pairId === currentPairId} onOpen={open} />
      ))}
      <MorePairs more={more} />
    </>
  )
}

type PairRowProps = Pick<PairsNavProps, 'onOpen'> & { pair: Pair; isMarked?: boolean; current: boolean }

const PairRow = memo(function PairRow({ pair, isMarked, current, onOpen }: PairRowProps) {
  const title = pairTitle(pair)
  return (
    <Tip label={hasEnded(pair) ? `${title}, ended` : title} side="right">
      <Row
        tall
        lead={<PairFaces pair={pair} size={32} most={1} />}
        tone={hasEnded(pair) ? 'quiet' : hasUnread(pair) ? 'unread' : undefined}
        end={isMarked && <Icon name="link" className="hush" />}
        current={current}
        data-beside-writing
        onClick={() => onOpen(pair.pairId)}
      >
        {title}
        {hasUnread(pair) && <span className="unseen">, {pair.unread} unread</span>}
        {hasEnded(pair) && <span className="unseen">, ended</span>}
        {isMarked && <span className="unseen">, Pair</span>}
      </Row>
    </Tip>
  )
})
