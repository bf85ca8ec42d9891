import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { memo, useDeferredValue, useMemo } from 'react'
import { Button } from '../../components/Button'
import { sameValue } from '../../lib/react/sameValue'
import { useNow } from '../../lib/react/useNow'
import type { AgentThread } from '../../lib/room/records'
import { useAct, useZozuPaginatedQuery } from '../../lib/session'
import { inStretches, type ThreadBlock, threadBlocks } from './blocks'
import { Checkpoint, NoticeLine, Plan, RequestLine } from './Lines'
import { Message } from './Message'
import { useFollowing } from './useFollowing'
import { useSaidAnswers } from './useSaidAnswers'
import { Work } from './Work'
import './conversation.css'

const PAGE_ITEMS = 80
// More than a tall window holds. The rest of the first page is drawn after they show.
const FIRST_BLOCKS = 30
const GUESSED_BLOCK_PX = 70
const HISTORY_RETRY_MS = 30_000

interface ConversationProps {
  runId: Id<'runs'>
  harness: string
  /** T3 Code has items before the earliest that the room has. */
  older: boolean
  history: AgentThread['history']
  isWaiting: boolean
}

export const Conversation = memo(function Conversation({
  runId,
  harness,
  older,
  history,
  isWaiting,
}: ConversationProps) {
  const { results, status, loadMore } = useZozuPaginatedQuery(
    api.threads.items,
    { runId },
    { initialNumItems: PAGE_ITEMS },
  )
  const loadOlder = useAct(api.threads.loadOlder)
  const blocks = useMemo(
    // The card in the foot stands for the pending request.
    () => threadBlocks(results).filter((block) => !(isWaiting && block.kind === 'request' && !block.item.outcome)),
    [results, isWaiting],
  )
  useSaidAnswers(results, harness)
  const hasShown = useDeferredValue(status !== 'LoadingFirstPage', false)
  const shown = hasShown ? blocks : blocks.slice(-FIRST_BLOCKS)
  const { scroller, onScroll, unpin } = useFollowing(shown, results.at(-1)?.itemId)
  const roomHasMore = status === 'CanLoadMore' || status === 'LoadingMore'

  function showEarlier() {
    unpin()
    return roomHasMore ? loadMore(PAGE_ITEMS) : loadOlder({ runId })
  }

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
    <section ref={scroller} className="thread-scroller" aria-label="Conversation" tabIndex={0} onScroll={onScroll}>
      <div className="thread-column thread-blocks">
        {status === 'LoadingFirstPage' ? (
          <p className="thread-hint hush">Loading…</p>
        ) : (
          <>
            {(roomHasMore || older) && (
              <Earlier history={history} isLoading={status === 'LoadingMore'} onPress={showEarlier} />
            )}
            {blocks.length === 0 && <p className="thread-hint hush">Waiting for thread messages…</p>}
          </>
        )}
        {inStretches(shown).map(([key, stretch]) => (
          <div
            key={key}
            className="thread-stretch"
            style={{ containIntrinsicHeight: `auto ${stretch.length * GUESSED_BLOCK_PX}px` }}
          >
            {stretch.map((block) => (
              <Block key={block.key} block={block} runId={runId} harness={harness} />
            ))}
          </div>
        ))}
      </div>
    </section>
  )
}, sameValue)

function Earlier({
  history,
  isLoading,
  onPress,
}: Pick<ConversationProps, 'history'> & { isLoading: boolean; onPress: () => unknown }) {
  const now = useNow(1000, history?.status === 'loading')
  const isAsked = history?.status === 'loading' && now < history.at + HISTORY_RETRY_MS
  return (
    <div className="thread-hint">
      <Button
        variant="quiet"
        small
        aria-disabled={isAsked || isLoading}
        onClick={() => void (isAsked || isLoading || onPress())}
      >
        {isAsked ? 'Loading earlier messages…' : 'Show earlier messages'}
      </Button>
      {history?.status === 'failed' && (
        <p className="small bad" role="alert">
          Couldn't load from T3 Code: {history.error}
        </p>
      )}
    </div>
  )
}

// Each answer of the room brings a whole page as new objects, though it seldom changes more than the last.
const Block = memo(function Block({
  block,
  runId,
  harness,
}: {
  block: ThreadBlock
  runId: Id<'runs'>
  harness: string
}) {
  switch (block.kind) {
    case 'work':
      return <Work items={block.items} />
    case 'message':
      return <Message item={block.item} harness={harness} />
    case 'plan':
      return <Plan item={block.item} />
    case 'request':
      return <RequestLine item={block.item} />
    case 'checkpoint':
      return <Checkpoint item={block.item} runId={runId} />
    default:
      return <NoticeLine item={block.item} />
  }
}, sameValue)
