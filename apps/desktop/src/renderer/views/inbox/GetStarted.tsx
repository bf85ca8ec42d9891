import { api } from '@varlo/backend/api'
import { Chip } from '../../components/Chip'
import { Icon } from '../../components/Icon'
import { useNav } from '../../lib/navigation/nav'
import type { SettingsSection } from '../../lib/navigation/routes'
import { useSession, useSoftZozuQuery } from '../../lib/session'
import './GetStarted.css'

interface GetStartedProps {
  hasMachine: boolean
  onNewTask: () => void
}

interface Step {
  title: string
  line: string
  isDone: boolean
  open: () => void
}

/** A new team's first steps, each opening the place where it is taken. */
export function GetStarted(props: GetStartedProps) {
  const steps = useSteps(props)
  const done = steps.filter((step) => step.isDone).length
  const next = steps.find((step) => !step.isDone)
  return (
    <section className="inbox-start" aria-label="Get started">
      <header>
        <h2>Get started</h2>
        <span className="small hush">{`${done} of ${steps.length} done`}</span>
      </header>
      <progress aria-label="Steps done" aria-valuetext={`${done} of ${steps.length}`} value={done} max={steps.length} />
      <ol>
        {steps.map((step) => (
          <li key={step.title}>
            <button type="button" aria-current={step === next ? 'step' : undefined} onClick={step.open}>
              <Icon name={step.isDone ? 'check' : 'circle'} size={16} className={step.isDone ? 'ok' : 'hush'} />
              <span className="grow">
                <b>{step.title}</b>
                <span className="hush">{step.line}</span>
              </span>
              {step === next && <Chip>Next</Chip>}
              {step.isDone && <span className="unseen">Done</span>}
            </button>
          </li>
        ))}
      </ol>
    </section>
  )
}

function useSteps({ hasMachine, onNewTask }: GetStartedProps): Step[] {
  const nav = useNav()
  const kinds = useSession().members.map(({ kind }) => kind)
  const hasTask = useSoftZozuQuery(api.tasks.boardPresence, {})?.hasAny ?? false
  const inSettings = (section: SettingsSection) => () => nav.go({ name: 'settings', section })

  return [
    {
      title: 'Link a machine',
      line: 'Run terminals and threads on a linked computer.',
      isDone: hasMachine,
      open: inSettings('machines'),
    },
    {
      title: 'Add an agent',
      line: 'Appears on the roster and answers in chat.',
      isDone: kinds.includes('agent'),
      open: inSettings('agents'),
    },
    {
      title: 'Invite a teammate',
      line: "They see the team's channels, projects and machines.",
      isDone: kinds.filter((kind) => kind === 'person').length > 1,
      open: inSettings('members'),
    },
    {
      title: 'Create a task',
      line: 'Track runs and approvals from the Inbox.',
      isDone: hasTask,
      open: onNewTask,
    },
  ]
}
