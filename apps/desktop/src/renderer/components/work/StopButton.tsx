import { api } from '@varlo/backend/api'
import type { Run } from '../../lib/room/records'
import { useAct } from '../../lib/session'
import { Button, type ButtonProps } from '../Button'
import { Tip } from '../Tip'

interface StopButtonProps extends Pick<ButtonProps, 'variant' | 'flush'> {
  run: Run
  machineOffline: boolean
}

export function StopButton({ run: { runId, machine }, machineOffline, ...look }: StopButtonProps) {
  const stop = useAct(api.runs.stop, { success: 'Run stopped' })
  const offlineHint = `${machine?.name ?? 'Its machine'} is offline. The run is marked stopped here, and the machine gets the stop when its bridge is back.`
  return (
    <Tip label={machineOffline ? offlineHint : undefined}>
      <Button {...look} pendingText="Requesting stop" onClick={() => stop({ runId })}>
        {machineOffline ? 'Mark stopped' : 'Stop'}
      </Button>
    </Tip>
  )
}
