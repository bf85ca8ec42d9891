import { useState } from 'react'
import { Choice } from '../../components/Choice'
import { Notice } from '../../components/Notice'
import type { CommentPin } from '../../lib/room/records'
import { Pins, type Point } from './comments/Pins'
import type { ViewerPins } from './comments/viewerPins'

const SIZES = [
  { value: 'fit', label: 'Fit' },
  { value: 'actual', label: 'Actual size' },
] as const

export function ImageViewer({ src, name, ...viewerPins }: ViewerPins & { src: string; name: string }) {
  const [size, setSize] = useState<'fit' | 'actual'>('fit')
  const [failedSrc, setFailedSrc] = useState<string>()
  if (src === failedSrc)
    return <Notice tone="failed">This image can't be opened. Download it to see it elsewhere.</Notice>
  return (
    <>
      <div className="files-tools">
        <Choice aria-label="Size" value={size} options={SIZES} onChange={setSize} />
      </div>
      <div className="files-image" data-size={size} tabIndex={size === 'actual' ? 0 : undefined}>
        <Pins
          {...viewerPins}
          label="Image comment pins"
          className="files-picture"
          unit="%"
          locate={(pin) => (pin.kind === 'spot' ? pin : undefined)}
          pinAt={spotAt}
        >
          <img src={src} alt={name} draggable={false} onError={() => setFailedSrc(src)} />
        </Pins>
      </div>
    </>
  )
}

function spotAt({ x, y }: Point, { left, top, width, height }: DOMRect): CommentPin {
  const held = (fraction: number) => Math.min(1, Math.max(0, fraction))
  return { kind: 'spot', x: held((x - left) / width), y: held((y - top) / height) }
}
