/*
 * Shows how many tasks of a list are loaded and offers the next page. Completed tasks keep their
 * count even without a button: three of them on a single page read "3 completed tasks shown".
 */
import { useState } from 'react'
import { Button } from '../../components/Button'
import { counted } from '../../lib/words/format'
import { PROJECT_TASKS_PAGE, type TaskPages } from './useTaskPages'

/** Once pressed, the button stays after the last page, so that the keyboard's focus isn't lost with it. */
export function TaskPageControl({
  pages: { status, results, loadMore },
  history,
}: {
  pages: TaskPages
  history?: boolean
}) {
  const [wasPressed, setPressed] = useState(false)
  const noun = history ? 'completed task' : 'task'
  const hasButton = status !== 'Exhausted' || wasPressed
  if (status === 'LoadingFirstPage' || !(hasButton || (history && results.length > 0))) return null
  const canLoad = status === 'CanLoadMore'

  function load() {
    // aria-disabled leaves the button focusable and clickable, so a press while a page loads has
    // to be turned away here.
    if (!canLoad) return
    setPressed(true)
    loadMore(PROJECT_TASKS_PAGE)
  }

  return (
    <div className="board-paging">
      <p role="status">
        {status === 'LoadingMore' ? `Loading more ${noun}s…` : `${counted(results.length, noun)} shown`}
      </p>
      {hasButton && (
        <Button small aria-disabled={!canLoad} onClick={load}>
          {status === 'Exhausted' ? `All ${noun}s loaded` : `Load more ${noun}s`}
        </Button>
      )}
    </div>
  )
}
