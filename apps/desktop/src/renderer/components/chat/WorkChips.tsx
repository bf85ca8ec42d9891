import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useNav } from '../../lib/navigation/nav'
import { useSoftZozuQuery } from '../../lib/session'
import { runLabel } from '../../lib/words/format'
import { Icon, type IconName } from '../Icon'
import { Tip } from '../Tip'
import '../Chip.css'
import './WorkChips.css'

export function TaskMention({ taskId }: { taskId: Id<'tasks'> }) {
  const nav = useNav()
  const task = useSoftZozuQuery(api.tasks.get, { taskId })
  return <WorkChip icon="board" hint="Open the task" text={task?.title ?? 'Task'} onOpen={() => nav.openTask(taskId)} />
}

export function RunMention({ runId }: { runId: Id<'runs'> }) {
  const nav = useNav()
  const run = useSoftZozuQuery(api.runs.get, { runId })
  const text = run ? `${runLabel(run)} run${run.title ? `: ${run.title}` : ''}` : 'Run'
  return <WorkChip icon="terminal" hint="Open the run" text={text} onOpen={() => run && nav.openRun(run)} />
}

export function RunLink({ runId, label }: { runId: Id<'runs'>; label: string }) {
  const nav = useNav()
  const run = useSoftZozuQuery(api.runs.get, { runId })
  return (
    <button type="button" className={run ? 'link' : undefined} disabled={!run} onClick={() => run && nav.openRun(run)}>
      {label}
    </button>
  )
}

function WorkChip({ icon, hint, text, onOpen }: { icon: IconName; hint: string; text: string; onOpen: () => void }) {
  return (
    <Tip label={hint}>
      <button type="button" className="chip work-chip" onClick={onOpen}>
        <Icon name={icon} size={12} />
        <span className="cut">{text}</span>
      </button>
    </Tip>
  )
}
