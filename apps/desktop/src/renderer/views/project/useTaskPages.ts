import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { UsePaginatedQueryResult } from 'convex/react'
import type { TaskRow } from '../../lib/room/records'
import { useZozuPaginatedQuery } from '../../lib/session'

export const PROJECT_TASKS_PAGE = 25

export interface BoardScope {
  projectId: Id<'projects'> | undefined
  isMine: boolean
}

export type TaskPages = UsePaginatedQueryResult<TaskRow>

export function useTaskPages({ projectId, isMine }: BoardScope, which: 'open' | 'closed'): TaskPages {
  const args = {
    ...(projectId ? { projectId } : { unassigned: true }),
    ...(isMine && { mine: true }),
    ...(which === 'closed' && { closedOnly: true }),
  }
  return useZozuPaginatedQuery(api.tasks.boardPaged, args, { initialNumItems: PROJECT_TASKS_PAGE })
}
