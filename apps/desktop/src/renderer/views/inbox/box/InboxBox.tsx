import { api } from '@varlo/backend/api'
import { type RefObject, useMemo, useState, useSyncExternalStore } from 'react'
import { ConfirmDialog } from '../../../components/ConfirmDialog'
import { PlainInput } from '../../../components/composer/PlainInput'
import { Icon } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import { sentAs } from '../../../lib/chat/sentAs'
import { useSteadyHandler, useSteadyValue } from '../../../lib/react/useSteady'
import type { MemberId, RosterEntry, Vell } from '../../../lib/room/records'
import { useAct, useSoftZozuQuery } from '../../../lib/session'
import { type SendTo, targetInForce } from '../../../lib/work/inboxSend'
import { type InboxDraft, type InboxUnsent, typedDraft } from './inboxDraft'
import { SendTarget, type TaskAgent } from './SendTarget'
import type { InboxSend } from './useInboxSend'
import './box.css'

interface InboxBoxProps {
  input: RefObject<HTMLTextAreaElement | null>
  /** Outside React, so that a key draws the box and none of the rows. */
  unsent: InboxUnsent
  vell: Vell | null
  sending: InboxSend
  onNewTask: () => void
}

export function InboxBox({ input, unsent, vell, sending, onNewTask }: InboxBoxProps) {
  const { draft, pick } = unsent
  const { text, forVell } = useSyncExternalStore(draft.subscribe, draft.read)
  const taskAgents = useSteadyValue(taskAgentsOf(useSoftZozuQuery(api.teams.roster, {}) ?? []))
  const reachable = useMemo(() => taskAgents.filter(({ isReachable }) => isReachable), [taskAgents])
  const picked = useSyncExternalStore(pick.subscribe, pick.read)
  const [savingCount, setSavingCount] = useState(0)
  const post = useAct(api.messages.post)
  const setVell = useAct(api.members.setVell)
  const [isAsking, setAsking] = useState(false)
  const to = useSteadyValue(targetInForce(picked, vell, taskAgents))
  const toVell = to.kind === 'vell' ? vell : null
  const isElsewhere = forVell !== undefined && forVell.memberId !== toVell?.memberId
  const sendLabel = to.kind === 'agent' ? `Give to ${to.name}` : toVell ? 'Send' : 'Start a thread'

  // Whoever chooses a target anew means it for what they have written, too.
  const readdress = (forVell: InboxDraft['forVell'] | null) =>
    draft.write({ text: draft.read().text, forVell: forVell ?? undefined })
  const chooseTarget = useSteadyHandler((target: SendTo) => {
    pick.write(target)
    readdress(target.kind === 'vell' ? vell : null)
  })
  const chooseVell = useSteadyHandler(async (agentMemberId: MemberId | null) => {
    pick.write(undefined)
    readdress(taskAgents.find(({ memberId }) => memberId === agentMemberId))
    setSavingCount((count) => count + 1)
    await setVell({ agentMemberId })
    setSavingCount((count) => count - 1)
  })

  async function deliver(message: string, idempotencyKey: string, onAnswer: (isTaken: boolean) => void) {
    if (toVell) {
      const channelId = toVell.channelId
      const posted = await post({ channelId, body: message, format: 'markdown', idempotencyKey })
      return onAnswer(posted !== undefined)
    }
    const task = { message, idempotencyKey, onAnswer }
    return to.kind === 'agent' ? sending.giveToAgent(task, to.agentId) : sending.startThread(task)
  }

  async function send() {
    if (text.trim() === '' || savingCount > 0) return
    if (isElsewhere) return setAsking(true)
    await sendTyped()
  }

  async function sendTyped() {
    const written = draft.read()
    const message = written.text.trim()
    const typed = { ...written, sentAs: sentAs([message, to], written.sentAs) }
    await sending.composeOnce(async () => {
      const onAnswer = unsent.send(typed)
      // The button is disabled from here on, and would take the focus along.
      input.current?.focus()
      await deliver(message, typed.sentAs.key, onAnswer)
    })
  }

  function sendElsewhere() {
    setAsking(false)
    readdress(toVell)
    return sendTyped()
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
          onChange={(next) => draft.write(typedDraft(draft.read(), next, toVell))}
          onSubmit={send}
        />
        <SendTarget
          to={to}
          vell={vell}
          agents={reachable}
          taskAgents={taskAgents}
          onTo={chooseTarget}
          onVell={chooseVell}
        />
        <IconButton
          icon="arrow-up"
          className="composer-send"
          label={sendLabel}
          disabled={text.trim() === '' || sending.isSending || savingCount > 0}
          onClick={send}
        />
      </div>
      {isAsking && isElsewhere && (
        <ConfirmDialog
          title={`${forVell.name} can't take this now`}
          confirmLabel={sendLabel}
          cancelLabel="Keep writing"
          danger
          onConfirm={sendElsewhere}
          onClose={() => setAsking(false)}
        >
          You began this message to {forVell.name}, in private.{' '}
          {toVell ? `${toVell.name} would get it instead.` : 'It would become a task, which the whole team can read.'}
        </ConfirmDialog>
      )}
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
