import { api } from '@varlo/backend/api'
import { useLayoutEffect, useRef } from 'react'
import { useCovered, useNav, usePlace } from '../../../lib/navigation/nav'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import type { Store } from '../../../lib/react/store'
import { track } from '../../../lib/reports/analytics'
import type { AgentId, LinkedMachine, Project } from '../../../lib/room/records'
import { useAct, useSession, useToast } from '../../../lib/session'
import { INBOX_HARNESS, taskTitle, threadMachine } from '../../../lib/work/inboxSend'
import { mineOn } from '../../../lib/work/work'
import type { InboxDraft } from './inboxDraft'

interface Known {
  /** The one project that the Inbox shows. */
  projectId: Project['projectId'] | undefined
  projects: Project[] | undefined
  machines: LinkedMachine[] | undefined
  /** What stands in the message box. */
  draft: Store<InboxDraft>
}

interface NewWork {
  message: string
  /** The same when it is tried again. */
  idempotencyKey?: string
  /** Runs once the room has answered. From then on a task must not be made of it again. Its start may take longer. */
  onAnswer?: (isTask: boolean) => void
}

export type InboxSend = ReturnType<typeof useInboxSend>

/** Makes work of a message. */
export function useInboxSend({ projectId, draft, ...lists }: Known) {
  const nav = useNav()
  const { me } = useSession()
  const { show } = useToast()
  const createTask = useAct(api.tasks.create)
  const startRun = useAct(api.runs.start)
  const [composeOnce, isSending] = useOneAtATime()
  const keepNavigation = useNavigationTickets(draft)
  // Machines come and go while the task is being made.
  const latest = useRef(lists)
  useLayoutEffect(() => {
    latest.current = lists
  })

  async function newTask({ message, idempotencyKey, onAnswer }: NewWork) {
    const title = taskTitle(message)
    const description = message === title ? undefined : message
    const taskId = await createTask({ title, projectId, description, idempotencyKey })
    onAnswer?.(taskId !== undefined)
    return taskId
  }

  async function startThread(work: NewWork): Promise<void> {
    const mayOpen = keepNavigation()
    const taskId = await newTask(work)
    if (!taskId) return
    const { machines = [], projects } = latest.current
    const machine = threadMachine(machines, (one) => mineOn(one, me.memberId))
    if (!machine) show('Saved as a task. No machine has T3 Code connected to start a thread.')
    const repo = projects?.find((project) => project.projectId === projectId)?.repos[0]
    const thread = { taskId, harness: INBOX_HARNESS, via: 'thread', prompt: work.message, repo } as const
    const started = machine && (await startRun({ ...thread, machineId: machine.machineId }))
    if (started) track('run_started', { harness: INBOX_HARNESS, kind: 'thread', access: 'none', has_profile: false })
    if (!mayOpen()) return
    if (started) nav.openThread(started.runId)
    else nav.openTask(taskId)
  }

  async function giveToAgent(work: NewWork, agentId: AgentId): Promise<void> {
    const mayOpen = keepNavigation()
    const taskId = await newTask(work)
    if (!taskId) return
    await startRun({ taskId, via: 'agent', agentId, prompt: work.message })
    if (mayOpen()) nav.openTask(taskId)
  }

  return { composeOnce, isSending, startThread, giveToAgent }
}

/** A ticket holds while the person has stayed on this Inbox, uncovered, and written nothing new ever since it was taken. */
function useNavigationTickets(draft: Store<InboxDraft>): () => () => boolean {
  const isInSight = usePlace().drawer === undefined
  const isCovered = useCovered()
  const owner = useRef<object>(undefined)
  useLayoutEffect(() => {
    owner.current = isInSight && !isCovered ? {} : undefined
    return () => {
      owner.current = undefined
    }
  }, [isInSight, isCovered])

  return () => {
    const token = owner.current
    const { text } = draft.read()
    return () => token !== undefined && token === owner.current && draft.read().text === text
  }
}
