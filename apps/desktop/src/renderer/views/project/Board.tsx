import { api } from '@varlo/backend/api'
import { useMemo } from 'react'
import { Button } from '../../components/Button'
import { Empty } from '../../components/Empty'
import { useSession, useZozuQuery } from '../../lib/session'
import { boardColumn, offlineMachines } from '../../lib/work/work'
import { BoardSection, COLUMNS } from './BoardSection'
import { CompletedHistory } from './CompletedHistory'
import { TaskPageControl } from './TaskPageControl'
import { type BoardScope, useTaskPages } from './useTaskPages'

interface BoardProps extends BoardScope {
  title: string
  isHistoryShown: boolean
  onHistoryShown: (isShown: boolean) => void
  onNewTask: () => void
}

export function Board({ title, isHistoryShown, onHistoryShown, onNewTask, ...scope }: BoardProps) {
  const { me, members } = useSession()
  const pages = useTaskPages(scope, 'open')
  const machines = useZozuQuery(api.machines.linked, {})
  const offlineIds = useMemo(() => machines && offlineMachines(machines), [machines])
  const viewer = { me: me.memberId, offlineIds, hasAgents: members.some(({ agentId }) => agentId) }
  const scopeKey = String(scope.isMine)

  if (pages.status === 'LoadingFirstPage') {
    return (
      <p className="board-loading" role="status">
        Loading tasks…
      </p>
    )
  }

  const isEmpty = pages.results.length === 0 && pages.status === 'Exhausted' && !isHistoryShown
  const history = isHistoryShown && <CompletedHistory key={scopeKey} scope={scope} viewer={viewer} />
  return (
    <div className="board-scroller">
      <div className="board">
        <div className="board-tools">
          <Button variant="quiet" small aria-expanded={isHistoryShown} onClick={() => onHistoryShown(!isHistoryShown)}>
            {isHistoryShown ? 'Hide completed history' : 'Show completed history'}
          </Button>
        </div>
        {isEmpty && (
          <Empty size={44} action={<Button onClick={onNewTask}>New task</Button>}>
            No open tasks {scope.isMine && 'you own '}
            {scope.projectId ? `in ${title}.` : 'without a project.'}
          </Empty>
        )}
        {COLUMNS.map((column) => (
          <BoardSection
            key={column.key}
            column={column}
            tasks={pages.results.filter((task) => boardColumn(task) === column.key)}
            viewer={viewer}
          >
            {column.key === 'done' && history}
          </BoardSection>
        ))}
        <TaskPageControl key={scopeKey} pages={pages} />
      </div>
    </div>
  )
}
