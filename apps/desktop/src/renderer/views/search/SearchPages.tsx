import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Empty } from '../../components/Empty'
import type { SearchSpec } from '../../lib/navigation/routes'
import { useSteadyHandler } from '../../lib/react/useSteady'
import type { MessageId, SearchResult } from '../../lib/room/records'
import { useZozuQueries } from '../../lib/session'
import { counted } from '../../lib/words/format'
import { ResultPage } from './ResultPage'
import './search.css'

interface SearchPagesProps {
  spec: SearchSpec
  onOpen: (result: SearchResult) => void
  compact?: boolean
  /** The message that is open beside the list. */
  current?: MessageId
}

/** A changed search starts from its first page: a cursor fits only the search that gave it. */
export function SearchPages(props: SearchPagesProps) {
  return <PagesForSearch key={JSON.stringify(props.spec)} {...props} />
}

function PagesForSearch({ spec, onOpen, compact, current }: SearchPagesProps) {
  const [cursors, setCursors] = useState<(string | null)[]>([null])
  const pages = useZozuQueries(
    api.messages.search,
    cursors.map((cursor) => ({ ...spec, cursor })),
  )
  const open = useSteadyHandler(onOpen)
  const last = pages.at(-1)
  const next = last && !last.isDone && !cursors.includes(last.cursor) ? last.cursor : null
  const hasAskedForMore = cursors.length > 1
  const count = pages.reduce((sum, page) => sum + (page?.results.length ?? 0), 0)
  const countText = `${counted(count, 'result')} shown`
  const loading = hasAskedForMore ? 'Loading more results…' : 'Searching…'

  return (
    <div className="search-results" data-compact={compact || undefined}>
      {count > 0 && (
        <p className="help">
          {countText}, {spec.sort ? 'newest first' : 'best match first'}
        </p>
      )}
      {count === 0 && pages[0] && last && <Empty>No messages match "{spec.query}".</Empty>}
      {pages.map(
        (page, index) =>
          page && (
            <ResultPage
              key={cursors[index]}
              results={page.results}
              query={spec.query}
              onOpen={open}
              compact={compact}
              current={current}
            />
          ),
      )}
      <p className="help" role="status">
        {last ? hasAskedForMore && `${countText}.${last.isDone ? ' No more results.' : ''}` : loading}
      </p>
      {(next || hasAskedForMore) && (
        <Button small aria-disabled={!next} onClick={() => next && setCursors([...cursors, next])}>
          {last?.isDone ? 'End of results' : 'More results'}
        </Button>
      )}
    </div>
  )
}
