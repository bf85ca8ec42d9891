import { api } from '@varlo/backend/api'
import { useMemo, useState } from 'react'
import type { InboxOptions, ProjectFilter } from '../../lib/navigation/inboxOptions'
import { useSoftZozuQuery } from '../../lib/session'

export function useInboxOptionsState(): InboxOptions {
  const [groupByProject, setGroupByProject] = useState(false)
  const [projectFilter, setProjectFilter] = useState<ProjectFilter>('all')

  const projects = useSoftZozuQuery(api.projects.list, projectFilter === 'all' ? 'skip' : {})
  const isProjectGone = projects?.every((project) => project.projectId !== projectFilter)
  if (isProjectGone && projectFilter !== 'all') setProjectFilter('all')

  return useMemo(
    () => ({ groupByProject, setGroupByProject, projectFilter, setProjectFilter }),
    [groupByProject, projectFilter],
  )
}
