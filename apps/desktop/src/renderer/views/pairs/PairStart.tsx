import { api } from '@varlo/backend/api'
import { type FormEvent, useId, useState } from 'react'
import { Button } from '../../components/Button'
import { Icon } from '../../components/Icon'
import { Input } from '../../components/Input'
import { joinOutcome, readCode, SAMPLE_CODE } from '../../lib/pairs/pairCodes'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import type { PairId } from '../../lib/room/records'
import { useAccountAct } from '../../lib/session'
import { AnchoredPopover } from '../newConversation/AnchoredPopover'
import './pairs.css'

interface JoinState {
  code: string
  error?: string
}

interface PairStartProps {
  anchor: HTMLElement
  onClose: () => void
  /** `code`: the Pair is new, and should show its first code. */
  onOpened: (pairId: PairId, shown: { code: boolean }) => void
}

export function PairStart({ anchor, onClose, onOpened }: PairStartProps) {
  const [mode, setMode] = useState<'menu' | 'join'>('menu')
  const create = useAccountAct(api.pairs.create)

  async function startPair() {
    const made = await create({})
    if (made) onOpened(made.pairId, { code: true })
  }

  return (
    <AnchoredPopover label="Start or join a Pair" anchor={anchor} onClose={onClose}>
      {mode === 'join' ? (
        <JoinWithCode onJoined={(pairId) => onOpened(pairId, { code: false })} onBack={() => setMode('menu')} />
      ) : (
        <div className="pair-stack">
          <h2>Pairs</h2>
          <p className="help">Private conversation across teams. Each side sees only this Pair.</p>
          <Button icon="plus" onClick={startPair}>
            New Pair
          </Button>
          <Button icon="link" data-focus-heir onClick={() => setMode('join')}>
            Join with a code
          </Button>
        </div>
      )}
    </AnchoredPopover>
  )
}

interface JoinWithCodeProps {
  onJoined: (pairId: PairId) => void
  onBack: () => void
}

function JoinWithCode({ onJoined, onBack }: JoinWithCodeProps) {
  const [{ code: typed, error }, setState] = useState<JoinState>({ code: '' })
  const join = useAccountAct(api.pairs.join)
  const [alone, isBusy] = useOneAtATime()
  const noteId = useId()
  const code = readCode(typed)

  async function submit(event: FormEvent) {
    event.preventDefault()
    const answer = code && (await alone(() => join({ code })))
    if (!answer) return
    const outcome = joinOutcome(answer)
    if ('pairId' in outcome) onJoined(outcome.pairId)
    else setState((state) => ({ ...state, ...outcome }))
  }

  return (
    <form className="pair-stack" onSubmit={submit}>
      <h2>Join with a code</h2>
      <Input
        autoFocus
        className="mono"
        aria-label="Pair code"
        aria-describedby={noteId}
        aria-invalid={error !== undefined}
        placeholder={SAMPLE_CODE}
        spellCheck={false}
        value={typed}
        onChange={(event) => setState({ code: event.target.value })}
      />
      <div id={noteId}>
        {error ? (
          <p className="pair-error small bad" role="alert">
            <Icon name="alert" />
            {error}
          </p>
        ) : (
          <p className="help">Single-use code, valid for 10 minutes.</p>
        )}
      </div>
      <div className="pair-buttons" data-apart>
        <Button variant="quiet" onClick={onBack}>
          Back
        </Button>
        <Button type="submit" variant="primary" disabled={!code} pending={isBusy}>
          Join
        </Button>
      </div>
    </form>
  )
}
