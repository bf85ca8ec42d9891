import type { Track } from 'livekit-client'
import { type ReactNode, useEffect, useRef, useState } from 'react'

interface TrackVideoProps {
  track: Track
  mirror?: boolean
  fit: 'cover' | 'contain'
  /** Shown until there is a picture. The tile's caption names it, so `waitingWords` are only read out. */
  placeholder: ReactNode
  waitingWords: string
}

/** Always muted: the call's sound plays by itself, whatever view the window shows. */
export function TrackVideo({ track, mirror, fit, placeholder, waitingWords }: TrackVideoProps) {
  const video = useRef<HTMLVideoElement>(null)
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    const element = video.current
    if (!element) return
    track.attach(element)
    setReady(element.readyState >= element.HAVE_CURRENT_DATA)
    return () => void track.detach(element)
  }, [track])

  return (
    <>
      <video
        ref={video}
        muted
        autoPlay
        playsInline
        data-fit={fit}
        data-mirror={mirror || undefined}
        data-ready={isReady || undefined}
        onLoadedData={() => setReady(true)}
        onEmptied={() => setReady(false)}
        onError={() => setReady(false)}
      />
      {!isReady && (
        <div className="tile-waiting" role="status">
          {placeholder}
          <span className="unseen">{waitingWords}</span>
        </div>
      )}
    </>
  )
}

/** In the caption of someone whose picture stands still because their network has gone. */
export function LostWords() {
  return (
    <span className="tile-lost cut" role="status">
      Reconnecting
    </span>
  )
}
