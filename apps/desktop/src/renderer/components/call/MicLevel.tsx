/*
 * Shows how loud a microphone source is, or its error in place of the meter. A level of 0.42 reads
 * as 42 of 100.
 */
import { type MicSource, useMicLevel } from '../../lib/call/devices/useMicLevel'
import { Icon } from '../Icon'
import './devices.css'

export function MicLevel({ source, label = 'Microphone level' }: { source: MicSource; label?: string }) {
  const { level, error } = useMicLevel(source)
  if (error) {
    return (
      <p className="device-error small bad" role="alert">
        <Icon name="alert" />
        {error}
      </p>
    )
  }
  return <meter className="mic-level" aria-label={label} min={0} max={100} value={Math.round(level * 100)} />
}
