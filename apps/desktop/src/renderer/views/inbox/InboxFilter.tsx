import { type RefObject, useRef } from 'react'
import { Button } from '../../components/Button'
import { Icon } from '../../components/Icon'
import { Menu, MenuChoice, MenuSeparator } from '../../components/Menu'
import { type ProjectFilter, useInboxOptions } from '../../lib/navigation/inboxOptions'
import type { Project } from '../../lib/room/records'
import type { InboxView } from './inboxLayout'

const VIEW_LABELS = { mine: 'Mine', team: 'Team' }
const VIEW_OPTIONS = (['mine', 'team'] as const).map((value) => ({ value, label: VIEW_LABELS[value] }))

interface InboxFilterProps {
  view: InboxView
  onView: (view: InboxView) => void
  projects: Project[]
  /** Takes the focus after a choice: on the button, the list's keys would do nothing. */
  list: RefObject<HTMLElement | null>
}

export function InboxFilter({ view, onView, projects, list }: InboxFilterProps) {
  const hasChosen = useRef(false)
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
    <Menu
      trigger={trigger}
      label="Show"
      align="end"
      onOpenChange={(_open, { reason }) => {
        hasChosen.current = reason === 'item-press'
      }}
      finalFocus={() => (hasChosen.current ? list.current : true)}
    >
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
