import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { Chip } from '../../../components/Chip'
import { Choice } from '../../../components/Choice'
import { IconButton } from '../../../components/IconButton'
import { useNav } from '../../../lib/navigation/nav'
import type { SearchSpec } from '../../../lib/navigation/routes'
import { useToday } from '../../../lib/react/useToday'
import type { Conversation, Member, MessageId, SearchResult } from '../../../lib/room/records'
import { useSession, useZozuQuery } from '../../../lib/session'
import { formatDay } from '../../../lib/words/format'
import { SearchPages } from '../../search/SearchPages'
import { channelTitle } from '../channelWords'
import { SidePanel } from './SidePanel'

const ORDERS = [
  { value: 'relevance', label: 'Best match' },
  { value: 'newest', label: 'Newest' },
] as const

interface SearchPanelProps {
  spec: SearchSpec
  current: MessageId | undefined
  onChange: (spec: SearchSpec) => void
  onOpen: (result: SearchResult) => void
  onClose: () => void
}

export function SearchPanel({ spec, current, onChange, onOpen, onClose }: SearchPanelProps) {
  const nav = useNav()
  const { members } = useSession()
  useToday()
  const channels = useZozuQuery(api.channels.conversations, {}) ?? []
  return (
    <SidePanel
      label="Search results"
      icon="search"
      title={`“${spec.query}”`}
      closeLabel="Close search results"
      onClose={onClose}
    >
      <div className="channel-search-filters">
        {Object.entries(filterLabels(spec, channels, members)).map(
          ([field, label]) =>
            label && (
              <Chip key={field}>
                <span className="cut">{label}</span>
                <IconButton
                  small
                  icon="close"
                  label={`Remove the filter: ${label}`}
                  onClick={() => onChange({ ...spec, [field]: undefined })}
                />
              </Chip>
            ),
        )}
        <Choice
          aria-label="Order"
          options={ORDERS}
          value={spec.sort ?? 'relevance'}
          onChange={(order) => onChange({ ...spec, sort: order === 'newest' ? order : undefined })}
        />
      </div>
      <div className="channel-side-body">
        <SearchPages compact spec={spec} current={current} onOpen={onOpen} />
      </div>
      <footer>
        <Button small variant="quiet" onClick={() => nav.go({ name: 'search', query: spec.query })}>
          Edit filters in Search
        </Button>
      </footer>
    </SidePanel>
  )
}

function filterLabels({ channelId, authorId, from, to, has }: SearchSpec, channels: Conversation[], members: Member[]) {
  const channel = channels.find((row) => row.channelId === channelId)
  const author = members.find(({ memberId }) => memberId === authorId)
  return {
    channelId: channelId && `In ${channel ? channelTitle(channel) : 'a channel'}`,
    authorId: authorId && `From ${author?.name ?? 'someone'}`,
    from: from !== undefined && `Since ${formatDay(from)}`,
    to: to !== undefined && `Until ${formatDay(to)}`,
    has: has && (has === 'attachment' ? 'With attachments' : 'With links'),
  }
}
