import { Button } from '../../components/Button'
import { ViewBoundary } from '../../components/ViewBoundary'
import { type BoardViewer, TaskCards } from './TaskCards'
import { TaskPageControl } from './TaskPageControl'
import { type BoardScope, useTaskPages } from './useTaskPages'

interface HistoryProps {
  scope: BoardScope
  viewer: BoardViewer
}

/** The closed tasks. When they can't be shown, the open ones stay. */
export function CompletedHistory(props: HistoryProps) {
  return (
    <section aria-label="Completed history">
      <p className="board-divider">Completed history</p>
      <ViewBoundary failure={historyFailure}>
        <ClosedTasks {...props} />
      </ViewBoundary>
    </section>
  )
}

function historyFailure(tryAgain: () => void) {
  return (
    <div className="board-paging">
      <p role="alert">Couldn't load completed tasks.</p>
      <Button small onClick={tryAgain}>
        Retry completed history
      </Button>
    </div>
  )
}

function ClosedTasks({ scope, viewer }: HistoryProps) {
  const pages = useTaskPages(scope, 'closed')
  const isLoading = pages.status === 'LoadingFirstPage'
  if (isLoading || (pages.status === 'Exhausted' && pages.results.length === 0)) {
    const none = scope.isMine ? 'No completed tasks you own.' : 'No completed tasks.'
    return (
      <p className="board-paging" role="status">
        {isLoading ? 'Loading completed tasks…' : none}
      </p>
    )
  }
  return (
    <>
      <TaskCards tasks={pages.results} viewer={viewer} />
      <TaskPageControl pages={pages} history />
    </>
  )
}
