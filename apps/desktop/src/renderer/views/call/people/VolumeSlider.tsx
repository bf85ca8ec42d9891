import { Menu as Base } from '@base-ui/react/menu'
import type { KeyboardEvent } from 'react'
import { MAX_LEVEL, type PlaybackVolume, playbackLevel } from '../../../lib/call/media/volumes'

const STEP_PERCENT = 5
const LARGE_STEP_PERCENT = 25
const DIRECTIONS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, PageDown: -1, PageUp: 1 }

interface VolumeSliderProps {
  label: string
  volume: PlaybackVolume
  onChange: (level: number) => void
}

/** A row of a menu, so that the up and down keys reach it; left and right then move it. */
export function VolumeSlider({ label, volume, onChange }: VolumeSliderProps) {
  const percent = Math.round(playbackLevel(volume) * 100)

  function step(event: KeyboardEvent) {
    const direction = DIRECTIONS[event.key]
    if (!direction) return
    event.preventDefault()
    event.stopPropagation()
    const isLarge = event.shiftKey || event.key.startsWith('Page')
    onChange((percent + direction * (isLarge ? LARGE_STEP_PERCENT : STEP_PERCENT)) / 100)
  }

  return (
    <Base.Item
      className="menu-item volume"
      closeOnClick={false}
      label={label}
      onKeyDown={step}
      data-silent={percent === 0 || undefined}
    >
      <span>{label}</span>
      <span className="small hush" aria-live="polite">{`${percent}%`}</span>
      <input
        type="range"
        tabIndex={-1}
        aria-label={label}
        aria-valuetext={`${percent}%`}
        max={MAX_LEVEL * 100}
        step={STEP_PERCENT}
        value={percent}
        onChange={({ target }) => onChange(target.valueAsNumber / 100)}
      />
    </Base.Item>
  )
}
