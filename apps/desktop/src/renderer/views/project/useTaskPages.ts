/*
 * Pages through a project's open or closed tasks, or those without a project, and hides the short
 * pages that private tasks cause. It keeps a goal for how many tasks should show and loads on
 * until that is met or nothing is left. Meanwhile callers see a loading status.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { UsePaginatedQueryResult } from 'convex/react'
import { useEffect, useState } from 'react'
import type { TaskRow } from '../../lib/room/records'
import { useZozuPaginatedQuery } from '../../lib/session'

export const PROJECT_TASKS_PAGE = 25
const FILLING_PAGE = 100

export interface BoardScope {
  projectId: Id<'projects'> | undefined
  isMine: boolean
}

export type TaskPages = UsePaginatedQueryResult<TaskRow>

export function useTaskPages({ projectId, isMine }: BoardScope, which: 'open' | 'closed'): TaskPages {
  // Rebuilt on each render, hence the JSON string below to tell one query from another.
  const args = {
    ...(projectId ? { projectId } : { unassigned: true }),
    ...(isMine && { mine: true }),
    ...(which === 'closed' && { closedOnly: true }),
  }
  const pages = useZozuPaginatedQuery(api.tasks.boardPaged, args, { initialNumItems: PROJECT_TASKS_PAGE })
  return useFilledPages(pages, JSON.stringify(args))
}

/** The room leaves out what is private to others, so a page may come short, or empty, with more behind it. */
function useFilledPages({ results, status, isLoading, loadMore }: TaskPages, subject: string): TaskPages {
  const [wanted, setWanted] = useState({ subject, count: PROJECT_TASKS_PAGE })
  // A goal set for another query is ignored, so a change of scope starts again at 25.
  const count = wanted.subject === subject ? wanted.count : PROJECT_TASKS_PAGE
  const isShort = results.length < count && (status === 'CanLoadMore' || status === 'LoadingMore')
  const isDue = isShort && status === 'CanLoadMore'
  // Once loading starts, isDue turns false; it turns true again if the next page still falls
  // short.
  useEffect(() => {
    if (isDue) loadMore(FILLING_PAGE)
  }, [isDue, loadMore])

  const loadNext = (more: number) => {
    setWanted({ subject, count: results.length + more })
    loadMore(more)
  }
  if (!isShort) return { results, status, isLoading, loadMore: loadNext } as TaskPages
  const stillLoading = results.length === 0 ? 'LoadingFirstPage' : 'LoadingMore'
  return { results, status: stillLoading, isLoading: true, loadMore: loadNext }
}
