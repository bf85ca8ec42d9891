import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Cmd } from '../../components/Cmd'
import { Markdown } from '../../components/chat/markdown/Markdown'
import { Icon } from '../../components/Icon'
import { StateIcon } from '../../components/StateIcon'
import type { ShownThreadItem } from '../../lib/room/records'
import { useAct, useZozuQuery } from '../../lib/session'
import { checkpointLine, requestOutcome } from './blocks'
import { Diff } from './Diff'

// The blocks that are neither a message nor work.

type ItemProps = { item: ShownThreadItem }

export function Plan({ item: { steps = [], text, streaming } }: ItemProps) {
  const stateOf = (status: string) =>
    status === 'completed' ? 'done' : status === 'running' || status === 'in_progress' ? 'working' : 'not_started'
  return (
    <div className="thread-plan">
      <p className="thread-line">
        <Icon name="board" />
        <b>Plan</b>
        {streaming && <span>Writing…</span>}
      </p>
      {steps.length > 0 && (
        <ol className="thread-steps">
          {steps.map((step, index) => (
            <li key={index}>
              <StateIcon state={stateOf(step.status)} still />
              {step.text}
            </li>
          ))}
        </ol>
      )}
      {text && <Markdown source={text} wrapLongWords />}
    </div>
  )
}

export function RequestLine({ item }: ItemProps) {
  const { request, text, input } = item
  const outcome = requestOutcome(item)
  const asked = {
    approval: input ? <Cmd>{input}</Cmd> : text,
    secret: `a secret: ${text}`,
    link: 'linking another machine',
    question: text,
  }
  return (
    <p className="thread-line">
      <Icon name={!outcome ? 'clock' : outcome === 'Denied' ? 'x' : 'check'} />
      <span>
        {outcome ? `${outcome}:` : request === 'question' ? 'Asked:' : 'Asked for'} {asked[request ?? 'question']}
      </span>
    </p>
  )
}

export function NoticeLine({ item: { tone, text } }: ItemProps) {
  return (
    <p className="thread-line" data-tone={tone}>
      {tone === 'error' && <Icon name="alert" />}
      <span>{text}</span>
    </p>
  )
}

export function Checkpoint({ item, runId }: ItemProps & { runId: Id<'runs'> }) {
  const [isOpen, setOpen] = useState(false)
  const requestDiff = useAct(api.threads.requestDiff)
  const turn = item.files?.length ? item.turn : undefined

  function toggle() {
    if (!isOpen && turn !== undefined) void requestDiff({ runId, turn })
    setOpen(!isOpen)
  }

  return (
    <div className="thread-checkpoint">
      <p className="thread-line">
        <Icon name="file" />
        <span>{checkpointLine(item)}</span>
        {turn !== undefined && (
          <Button variant="quiet" small aria-expanded={isOpen} onClick={toggle}>
            {isOpen ? 'Hide diff' : 'Show diff'}
          </Button>
        )}
      </p>
      {isOpen && turn !== undefined && <TurnDiff runId={runId} turn={turn} />}
    </div>
  )
}

function TurnDiff({ runId, turn }: { runId: Id<'runs'>; turn: number }) {
  const read = useZozuQuery(api.threads.diff, { runId, turn })
  if (!read || read.status === 'loading') return <p className="help">Loading diff from T3 Code…</p>
  if (read.status === 'failed') return <p className="small bad">Couldn't load diff: {read.error}</p>
  return (
    <>
      <Diff diff={read.diff ?? ''} />
      {read.cut && <p className="help">Truncated. View full diff in T3 Code.</p>}
    </>
  )
}
