import { api } from '@varlo/backend/api'
import { usePaginatedQuery } from 'convex/react'
import { createContext, type ReactNode, use, useMemo } from 'react'
import type { Pair } from '../room/records'

const PAIRS_PAGE = 50

export interface PairList {
  /** The newest activity first. Nothing while the first page loads. */
  pairs: Pair[] | undefined
  /** There while another page can be loaded. */
  more?: () => void
}

const PairsContext = createContext<PairList>({ pairs: undefined })

/** One list for a home's sidebar and its Pairs page. A change to it draws only those who read it. */
export function PairsProvider({ children }: { children: ReactNode }) {
  const { results, status, loadMore } = usePaginatedQuery(api.pairs.listPage, {}, { initialNumItems: PAIRS_PAGE })
  const list = useMemo(
    () => ({
      pairs: status === 'LoadingFirstPage' ? undefined : results.toSorted((a, b) => activityOf(b) - activityOf(a)),
      more: status === 'CanLoadMore' ? () => loadMore(PAIRS_PAGE) : undefined,
    }),
    [results, status, loadMore],
  )
  return <PairsContext value={list}>{children}</PairsContext>
}

export function usePairs(): PairList {
  return use(PairsContext)
}

function activityOf({ lastMessageAt, createdAt }: Pair): number {
  return lastMessageAt ?? createdAt
}
