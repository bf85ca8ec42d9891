import { api } from '@varlo/backend/api'
import { useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { PlainInput } from '../../../components/composer/PlainInput'
import { Icon } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import type { Store } from '../../../lib/react/store'
import { useSteadyHandler, useSteadyValue } from '../../../lib/react/useSteady'
import type { MemberId, RosterEntry, Vell } from '../../../lib/room/records'
import { useAct, useSoftZozuQuery } from '../../../lib/session'
import { type SendTo, targetInForce } from '../../../lib/work/inboxSend'
import { SendTarget, type TaskAgent } from './SendTarget'
import type { InboxSend } from './useInboxSend'
import './box.css'

interface InboxBoxProps {
  /** Outside React, so that a key draws the box and none of the rows. */
  draft: Store<string>
  vell: Vell | null
  sending: InboxSend
  onNewTask: () => void
}

export function InboxBox({ draft, vell, sending, onNewTask }: InboxBoxProps) {
  const text = useSyncExternalStore(draft.subscribe, draft.read)
  const taskAgents = useSteadyValue(taskAgentsOf(useSoftZozuQuery(api.teams.roster, {}) ?? []))
  const reachable = useMemo(() => taskAgents.filter(({ isReachable }) => isReachable), [taskAgents])
  const [pick, setPick] = useState<SendTo>()
  const [savingCount, setSavingCount] = useState(0)
  const post = useAct(api.messages.post)
  const setVell = useAct(api.members.setVell)
  const input = useRef<HTMLTextAreaElement>(null)
  const to = useSteadyValue(targetInForce(pick, vell, taskAgents))
  const toVell = to.kind === 'vell' ? vell : null

  const chooseVell = useSteadyHandler(async (agentMemberId: MemberId | null) => {
    setPick(undefined)
    setSavingCount((count) => count + 1)
    await setVell({ agentMemberId })
    setSavingCount((count) => count - 1)
  })

  async function deliver(message: string): Promise<boolean> {
    if (toVell) return (await post({ channelId: toVell.channelId, body: message, format: 'markdown' })) !== undefined
    return to.kind === 'agent' ? sending.giveToAgent(message, to.agentId) : sending.startThread(message)
  }

  async function send() {
    const typed = draft.read()
    if (typed.trim() === '' || savingCount > 0) return
    await sending.composeOnce(async () => {
      draft.write('')
      // The button is disabled from here on, and would take the focus along.
      input.current?.focus()
      if (!(await deliver(typed.trim()))) draft.write(draft.read() === '' ? typed : `${typed}\n${draft.read()}`)
    })
  }

  return (
    <div className="composer inbox-box">
      {vell?.reach === null && (
        <p className="composer-note" role="status">
          <Icon name="alert" />
          Can't reach {vell.name}, your Vell, so messages start a thread until it can.
        </p>
      )}
      <div className="composer-box composer-line">
        <IconButton icon="plus" label="New task" onClick={onNewTask} />
        <PlainInput
          ref={input}
          aria-label={toVell ? `Message ${toVell.name}` : 'What should an agent do?'}
          placeholder={toVell ? `Message ${toVell.name}` : 'Tell an agent what to do'}
          value={text}
          onChange={draft.write}
          onSubmit={send}
        />
        <SendTarget to={to} vell={vell} agents={reachable} taskAgents={taskAgents} onTo={setPick} onVell={chooseVell} />
        <IconButton
          icon="arrow-up"
          className="composer-send"
          label={to.kind === 'agent' ? `Give to ${to.name}` : toVell ? 'Send' : 'Start a thread'}
          disabled={text.trim() === '' || sending.isSending || savingCount > 0}
          onClick={send}
        />
      </div>
    </div>
  )
}

function taskAgentsOf(roster: RosterEntry[]): TaskAgent[] {
  return roster.flatMap((entry) => {
    if (entry.kind !== 'agent' || !entry.agentId || !entry.takesYourWork) return []
    const { memberId, agentId, name, character, reach } = entry
    return { kind: 'agent', memberId, agentId, name, character, isReachable: reach !== null }
  })
}
