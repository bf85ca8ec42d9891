import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { isFinished } from '@varlo/protocol/runStates'
import { type ReactNode, useState } from 'react'
import { Button } from '../../components/Button'
import { Icon, type IconName } from '../../components/Icon'
import { Notice } from '../../components/Notice'
import { runAgain, StartRunDialog } from '../../components/work/StartRunDialog'
import type { Run, SharedTerminal } from '../../lib/room/records'
import { useAct, useSoftZozuQuery } from '../../lib/session'
import type { TerminalFacts } from './terminalFacts'
import { endedText, personDrivesText } from './terminalWords'

interface NotesProps {
  terminal: SharedTerminal
  facts: TerminalFacts
}

export function LiveNotes({ terminal, facts }: NotesProps) {
  const personDrives = personDrivesText(terminal, facts)
  return (
    <>
      {facts.isOffline && (
        <Note icon="offline" text={`${facts.machine?.name} is offline. Input is paused until it reconnects.`} />
      )}
      {personDrives && <Note icon="wheel" text={personDrives} />}
    </>
  )
}

export function EndedNote({ terminal, facts, run }: NotesProps & { run: Run | null | undefined }) {
  const hasFailed = terminal.status === 'failed'
  return (
    <Note icon={hasFailed ? 'x' : 'terminal'} text={endedText(terminal, facts)} hasFailed={hasFailed}>
      {run &&
        (run.taskId ? (
          <RunAgain run={run} taskId={run.taskId} isInVud={terminal.inVud === 'run'} />
        ) : (
          <Settle run={run} />
        ))}
    </Note>
  )
}

function RunAgain({ run, taskId, isInVud }: { run: Run; taskId: Id<'tasks'>; isInVud: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const mayRunAgain = run.state === 'failed' || run.state === 'stopped'
  const from = mayRunAgain ? runAgain(run) : undefined
  const task = useSoftZozuQuery(api.tasks.get, from ? { taskId } : 'skip')
  if (!from || !task || task.closedAt) return null
  return (
    <>
      <Button small onClick={() => setOpen(true)}>
        Run again
      </Button>
      {isOpen && (
        <StartRunDialog
          taskId={taskId}
          projectId={task.projectId}
          from={isInVud ? { ...from, via: 'vud' } : from}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

function Settle({ run }: { run: Run }) {
  const settle = useAct(api.inbox.settle, { success: 'Settled' })
  if (run.settled) {
    return (
      <span className="terminal-settled">
        <Icon name="tick" /> Settled
      </span>
    )
  }
  return (
    isFinished(run) && (
      <Button small onClick={() => settle({ runId: run.runId })}>
        Settle
      </Button>
    )
  )
}

interface NoteProps {
  icon: IconName
  text: string
  hasFailed?: boolean
  children?: ReactNode
}

function Note({ icon, text, hasFailed, children }: NoteProps) {
  return (
    <Notice className="terminal-note" tone={hasFailed ? 'failed' : 'plain'}>
      <Icon name={icon} />
      <p className="grow" role="status">
        {text}
      </p>
      {children}
    </Notice>
  )
}
