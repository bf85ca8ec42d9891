/*
 * Shows the line under the stage: a lost connection with a way to reconnect, a warning that the
 * browser is about to end, or who is in control. Volume controls sit beside the last two.
 * Connection and volume come in through data, and changes leave through the actions, so nothing is
 * stored here.
 */
import { Button } from '../../components/Button'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import { hasFailed } from './browserWords'
import type { PanelProps } from './panelData'
import { type PlaybackVolume, playbackLevel } from './useBrowserVolume'

export function StageStatus({
  data,
  actions,
  isDriver,
  driverName,
}: PanelProps & { isDriver: boolean; driverName: string }) {
  const { connection, volume } = data
  // A failure comes before everything else and hides the volume too, as nothing is playing then.
  if (hasFailed(connection)) {
    return (
      <div className="browser-row">
        <Icon name="alert" className="bad" />
        <p className="grow">{connection?.message ?? 'Connection lost.'}</p>
        <Button small onClick={actions.reconnect}>
          Reconnect
        </Button>
      </div>
    )
  }
  // Other states give undefined and so no warning. The time is rounded to seconds but not below 1:
  // 29600 ms reads 30, and 300 ms would round to 0 but reads 1. There is no timer here, so the
  // number changes when new connection data arrives.
  const inMs = connection?.state === 'closing' ? connection.closingInMs : undefined
  return (
    <div className="browser-row small">
      {typeof inMs === 'number' ? (
        <p className="browser-row grow" role="alert" data-warns>
          <Icon name="clock" />
          Ends in {Math.max(1, Math.round(inMs / 1000))} seconds unless someone uses it.
        </p>
      ) : (
        <p className="browser-row grow hush">
          <Icon name={isDriver ? 'wheel' : 'eye'} />
          {isDriver ? "You're in control." : `You're watching. Only ${driverName}'s input reaches the page.`}
        </p>
      )}
      <VolumeControl volume={volume} onChange={actions.setVolume} />
    </div>
  )
}

/**
 * Muting keeps the level, so unmuting brings it back: 0.4 muted returns to 0.4. A muted level of 0
 * returns as 1, because otherwise unmuting would still be silent. Moving the slider also unmutes,
 * whatever the state before.
 */
function VolumeControl({ volume, onChange }: { volume: PlaybackVolume; onChange: (volume: PlaybackVolume) => void }) {
  const { level, muted } = volume
  // The icon, the slider and its spoken percentage all use this value, so they agree with what the
  // frame is told to play. A value of 0.35 is read out as 35%.
  const heard = playbackLevel(volume)
  return (
    <>
      <span data-beside-writing>
        <IconButton
          small
          icon={heard === 0 ? 'volume-off' : 'volume'}
          label={muted ? 'Unmute browser' : 'Mute browser'}
          data-held={muted || undefined}
          onClick={() => onChange({ muted: !muted, level: muted && level === 0 ? 1 : level })}
        />
      </span>
      <input
        className="browser-volume"
        type="range"
        aria-label="Browser volume"
        aria-valuetext={`${Math.round(heard * 100)}%`}
        min={0}
        max={1}
        step={0.05}
        value={heard}
        onChange={(event) => onChange({ level: event.target.valueAsNumber, muted: false })}
      />
    </>
  )
}
