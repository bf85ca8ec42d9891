import { type SyntheticEvent, useState } from 'react'
import { Empty } from '../../components/Empty'
import { Input } from '../../components/Input'
import { useNav } from '../../lib/navigation/nav'
import { FilterBar } from './FilterBar'
import { NO_FILTERS, type Order, searchSpec } from './filters'
import { SearchPages } from './SearchPages'
import './search.css'

export function SearchView({ query: initial }: { query: string }) {
  const nav = useNav()
  const [typed, setTyped] = useState(initial)
  const [query, setQuery] = useState(initial.trim())
  const [filters, setFilters] = useState(NO_FILTERS)
  const [order, setOrder] = useState<Order>('relevance')
  const spec = searchSpec(query, order, filters)

  function submit(event: SyntheticEvent) {
    event.preventDefault()
    setQuery(typed.trim())
  }

  return (
    <>
      <header className="bar search-bar" data-ruled>
        <h1 className="unseen">Search</h1>
        <search>
          <form onSubmit={submit}>
            <Input
              type="search"
              icon="search"
              aria-label="Search messages"
              placeholder="Search messages"
              autoFocus
              value={typed}
              onChange={(event) => setTyped(event.target.value)}
            />
          </form>
        </search>
      </header>
      <div className="search-body">
        <div>
          {query && <h2 className="search-heading cut">Messages with "{query}"</h2>}
          <FilterBar filters={filters} onFilters={setFilters} order={order} onOrder={setOrder} />
          {query ? (
            <SearchPages
              spec={spec}
              onOpen={({ channelId, messageId }) => nav.go({ name: 'channel', channelId, messageId, search: spec })}
            />
          ) : (
            <Empty>Search messages across channels and direct messages.</Empty>
          )}
        </div>
      </div>
    </>
  )
}
