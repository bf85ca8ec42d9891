import { api } from '@varlo/backend/api'
import { memo } from 'react'
import { Heading } from '../../components/Heading'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import { useInboxOptions } from '../../lib/navigation/inboxOptions'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { INBOX_ROUTE } from '../../lib/navigation/routes'
import { useShellDialogs } from '../../lib/navigation/shellDialogs'
import { useStoredFlag } from '../../lib/preferences/storedFlag'
import type { Project } from '../../lib/room/records'
import { useSoftZozuQuery } from '../../lib/session'
import { PlaceRow } from './PlaceRow'

export const Projects = memo(function Projects({ projects }: { projects: Project[] }) {
  const { view } = usePlace()
  const [isUnfolded, setUnfolded] = useStoredFlag('varlo.sidebar.projectsOpen', false)
  const hasNone = projects.length === 0
  const board = useSoftZozuQuery(api.tasks.boardPresence, isUnfolded && hasNone ? {} : 'skip')
  const shown = projects.filter(
    ({ projectId }) => isUnfolded || (view.name === 'project' && view.projectId === projectId),
  )

  return (
    <>
      <Heading actions={<ProjectButtons />}>
        <button
          type="button"
          className="sidebar-fold"
          aria-expanded={isUnfolded}
          onClick={() => setUnfolded(!isUnfolded)}
        >
          <Icon name={isUnfolded ? 'chevron-down' : 'chevron'} size={12} />
          Projects
        </button>
      </Heading>
      {shown.map(({ projectId, name }) => (
        <PlaceRow key={projectId} to={{ name: 'project', projectId }} icon="folder">
          {name}
        </PlaceRow>
      ))}
      {isUnfolded && hasNone && <p className="sidebar-note">No projects yet. Add one with +.</p>}
      {isUnfolded && (!hasNone || board?.hasOpen) && (
        <PlaceRow to={{ name: 'noProject' }} icon="board">
          No project
        </PlaceRow>
      )}
    </>
  )
})

function ProjectButtons() {
  const nav = useNav()
  const { setDialog } = useShellDialogs()
  const { groupByProject, setGroupByProject } = useInboxOptions()

  function flipGrouping() {
    setGroupByProject(!groupByProject)
    nav.go(INBOX_ROUTE)
  }

  return (
    <>
      <IconButton small icon="plus" label="New project" onClick={() => setDialog({ name: 'newProject' })} />
      <IconButton
        small
        icon="layers"
        label="Group the Inbox by project"
        pressed={groupByProject}
        data-leads-to-inbox
        onClick={flipGrouping}
      />
    </>
  )
}
