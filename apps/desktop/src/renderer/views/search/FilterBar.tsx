import { api } from '@varlo/backend/api'
import { Button } from '../../components/Button'
import { Input } from '../../components/Input'
import { Picker } from '../../components/Picker'
import { useReadings } from '../../lib/chat/reading'
import { useSession, useZozuQuery } from '../../lib/session'
import { inSidebarOrder } from '../sidebar/conversationRules'
import {
  ANY,
  type Filters,
  HAS_OPTIONS,
  hasFilters,
  NO_FILTERS,
  type Order,
  SORT_OPTIONS,
  stretchStart,
  WHEN_OPTIONS,
} from './filters'

interface FilterBarProps {
  filters: Filters
  onFilters: (filters: Filters) => void
  order: Order
  onOrder: (order: Order) => void
}

const DATE_FIELDS = [
  ['from', 'From'],
  ['to', 'To'],
] as const

export function FilterBar({ filters, onFilters, order, onOrder }: FilterBarProps) {
  const { members } = useSession()
  const conversations = useZozuQuery(api.channels.conversations, {}) ?? []
  const direct = conversations.filter(({ kind }) => kind === 'direct')
  const channels = conversations.filter(({ kind }) => kind !== 'direct')
  const readings = useReadings(direct)
  const change = (fields: Partial<Filters>) => onFilters({ ...filters, ...fields })
  return (
    <fieldset className="search-filters" aria-label="Narrow the search">
      <Picker<Filters['channelId']>
        aria-label="Channel"
        value={filters.channelId}
        options={[
          { value: ANY, label: 'Everywhere' },
          ...[...channels, ...inSidebarOrder(direct, [], readings)].map(({ channelId, kind, name }) => ({
            value: channelId,
            label: kind === 'direct' ? name : `#${name}`,
          })),
        ]}
        onChange={(channelId) => change({ channelId })}
      />
      <Picker<Filters['authorId']>
        aria-label="From"
        value={filters.authorId}
        options={[
          { value: ANY, label: 'Anyone' },
          ...members.map(({ memberId, name }) => ({ value: memberId, label: name })),
        ]}
        onChange={(authorId) => change({ authorId })}
      />
      <Picker
        aria-label="When"
        value={filters.when}
        options={WHEN_OPTIONS}
        onChange={(when) => change({ when, since: stretchStart(when) })}
      />
      {filters.when === 'custom' &&
        DATE_FIELDS.map(([field, label]) => (
          <Input
            key={field}
            type="date"
            aria-label={label}
            value={filters[field]}
            onChange={(event) => change({ [field]: event.target.value })}
          />
        ))}
      <Picker aria-label="Has" value={filters.has} options={HAS_OPTIONS} onChange={(has) => change({ has })} />
      <Picker aria-label="Order" value={order} options={SORT_OPTIONS} onChange={onOrder} />
      {hasFilters(filters) && (
        <Button small variant="quiet" onClick={() => onFilters(NO_FILTERS)}>
          Clear
        </Button>
      )}
    </fieldset>
  )
}
