import type { Track } from 'livekit-client'
import { useEffect, useRef, useState } from 'react'
import { fakeMedia } from '../../lib/app/desktop'
import { Icon } from '../Icon'
import './devices.css'

interface CameraPictureProps {
  /** A preview's stream, or the own camera of the call. */
  stream?: MediaStream
  track?: Track
  label?: string
  /** Stands over the picture in place of its own status, such as why the camera didn't open. */
  note?: string
}

const PLACEHOLDERS = {
  failed: { icon: 'alert', words: 'Camera unavailable' },
  waiting: { icon: 'working', words: 'Connecting camera…' },
  off: { icon: 'camera-off', words: 'Camera off' },
} as const

export function CameraPicture({ stream, track, label, note }: CameraPictureProps) {
  const video = useRef<HTMLVideoElement>(null)
  const [playback, setPlayback] = useState<'waiting' | 'playing' | 'failed'>('waiting')
  useEffect(() => {
    const element = video.current
    if (!element) return
    if (track) track.attach(element)
    else element.srcObject = stream ?? null
    return () => {
      track?.detach(element)
      element.srcObject = null
      setPlayback('waiting')
    }
  }, [stream, track])

  const state = stream || track ? playback : 'off'
  const placeholder = state === 'playing' ? undefined : PLACEHOLDERS[state]
  return (
    <figure className="camera-picture" aria-label={label} aria-busy={state === 'waiting'}>
      <video
        ref={video}
        muted
        autoPlay
        playsInline
        // As people expect to see themselves. The synthetic picture has words in it.
        data-mirror={!fakeMedia || undefined}
        onPlaying={() => setPlayback('playing')}
        onWaiting={() => setPlayback('waiting')}
        onEmptied={() => setPlayback('waiting')}
        onError={() => setPlayback('failed')}
      />
      {(note || placeholder) && (
        <p role="status">
          {!note && placeholder && <Icon name={placeholder.icon} size={16} />}
          {note ?? placeholder?.words}
        </p>
      )}
    </figure>
  )
}
