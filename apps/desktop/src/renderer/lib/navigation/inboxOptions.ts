import type { Id } from '@varlo/backend/dataModel'
import { createContext, use } from 'react'

export type ProjectFilter = 'all' | Id<'projects'>

/** How the Inbox lists its rows. The shell keeps it: it outlasts the view, and the sidebar sets the grouping too. */
export interface InboxOptions {
  groupByProject: boolean
  setGroupByProject(isGrouped: boolean): void
  projectFilter: ProjectFilter
  setProjectFilter(filter: ProjectFilter): void
}

export const InboxOptionsContext = createContext<InboxOptions | undefined>(undefined)

export function useInboxOptions(): InboxOptions {
  const options = use(InboxOptionsContext)
  if (!options) throw new Error('useInboxOptions outside the shell')
  return options
}
