import { Button } from '../../components/Button'
import { Icon } from '../../components/Icon'
import { Menu, MenuChoice, MenuSeparator } from '../../components/Menu'
import { type ProjectFilter, useInboxOptions } from '../../lib/inboxOptions'
import type { Project } from '../../lib/records'
import type { InboxView } from './inboxLayout'

const VIEW_LABELS = { mine: 'Mine', team: 'Team' }
const VIEW_OPTIONS = (['mine', 'team'] as const).map((value) => ({ value, label: VIEW_LABELS[value] }))

interface InboxFilterProps {
  view: InboxView
  onView: (view: InboxView) => void
  projects: Project[]
}

export function InboxFilter({ view, onView, projects }: InboxFilterProps) {
  const { projectFilter, setProjectFilter } = useInboxOptions()
  const chosen = projects.find(({ projectId }) => projectId === projectFilter)
  const label = chosen ? `${VIEW_LABELS[view]}, ${chosen.name}` : VIEW_LABELS[view]
  const projectOptions: { value: ProjectFilter; label: string }[] = [
    { value: 'all', label: 'All projects' },
    ...projects.map(({ projectId, name }) => ({ value: projectId, label: name })),
  ]
  const trigger = (
    <Button className="inbox-filter" variant="quiet" aria-label={`Showing ${label}`}>
      <span className="cut">{label}</span>
      <Icon name="chevron-down" />
    </Button>
  )
  return (
    <Menu trigger={trigger} label="Show" align="end">
      <MenuChoice value={view} options={VIEW_OPTIONS} onChange={onView} />
      {projects.length > 0 && (
        <>
          <MenuSeparator />
          <MenuChoice value={projectFilter} options={projectOptions} onChange={setProjectFilter} />
        </>
      )}
    </Menu>
  )
}
