import { useState } from 'react'
import { isReady, type RestartCost, restartWarnings, type UpdateState } from '../../../shared/updateSpec'
import { useUpdates } from '../../lib/updates/updates'
import { Button } from '../Button'
import { ConfirmDialog } from '../ConfirmDialog'
import { Tip } from '../Tip'
import { type RestartActions, WithRestartActions } from './RestartActions'
import './UpdateReady.css'

interface UpdateReadyViewProps {
  placement: 'sidebar' | 'gate' | 'settings'
  state: UpdateState | undefined
  actions: RestartActions
}

/** "Restart to update", for as long as a new version is ready. */
export function UpdateReady({ placement }: Pick<UpdateReadyViewProps, 'placement'>) {
  const state = useUpdates()
  if (!state || !isReady(state)) return null
  return (
    <WithRestartActions>
      {(actions) => <UpdateReadyView placement={placement} state={state} actions={actions} />}
    </WithRestartActions>
  )
}

export function UpdateReadyView({ state, ...prompt }: UpdateReadyViewProps) {
  return state && isReady(state) ? <Prompt {...prompt} version={state.next} /> : null
}

function Prompt({ placement, version, actions }: Omit<UpdateReadyViewProps, 'state'> & { version?: string }) {
  const [question, setQuestion] = useState<RestartCost>()
  const [isPressed, setPressed] = useState(false)
  const [isAccepted, setAccepted] = useState(false)
  const restart = async () => setAccepted(await actions.restart())

  async function press() {
    setPressed(true)
    try {
      const cost = await actions.cost()
      if (restartWarnings(cost).length > 0) setQuestion(cost)
      else await restart()
    } finally {
      setPressed(false)
    }
  }

  async function confirm() {
    if (question?.call) await actions.leaveCall()
    await restart()
    setQuestion(undefined)
  }

  const inSettings = placement === 'settings'
  return (
    <section className="update-ready" aria-label="Update" data-placement={placement}>
      {!inSettings && <p>Version {version} is ready</p>}
      <Tip label="Install update and restart.">
        <Button
          variant={inSettings ? 'primary' : 'plain'}
          small={!inSettings}
          aria-disabled={isAccepted || undefined}
          onClick={isAccepted ? undefined : press}
          pendingText="Restarting"
        >
          {isPressed || isAccepted ? 'Restarting' : 'Restart to update'}
        </Button>
      </Tip>
      {question && (
        <ConfirmDialog
          title="Restart to update?"
          cancelLabel="Not now"
          confirmLabel="Restart now"
          pendingText="Restarting"
          onConfirm={confirm}
          onClose={() => setQuestion(undefined)}
        >
          {restartWarnings(question).map((line) => (
            <p key={line}>{line}</p>
          ))}
        </ConfirmDialog>
      )}
    </section>
  )
}
