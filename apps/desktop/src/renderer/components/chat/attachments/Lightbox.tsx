import { type MouseEvent, useEffect, useEffectEvent, useState } from 'react'
import { desktop } from '../../../lib/app/desktop'
import { fileSize } from '../../../lib/chat'
import { Button } from '../../Button'
import { IconButton } from '../../IconButton'
import { Modal } from '../../Modal'
import { TimeText } from '../../TimeText'
import type { ViewerProps } from './Viewer'
import './Lightbox.css'

export interface Sender {
  name: string
  at: number
}

interface LightboxProps extends ViewerProps {
  from?: Sender
  /** "2 of 3" */
  position?: string
  onPrevious?: () => void
  onNext?: () => void
}

/** One image over the whole window. */
export function Lightbox({
  file,
  url,
  from,
  position,
  onPrevious,
  onNext,
  saveMenu,
  onDownload,
  onClose,
}: LightboxProps) {
  const [enlargedUrl, setEnlargedUrl] = useState<string>()
  if (enlargedUrl && enlargedUrl !== url) setEnlargedUrl(undefined)
  const isFullSize = enlargedUrl === url

  const step = useEffectEvent(({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') onPrevious?.()
    if (key === 'ArrowRight') onNext?.()
  })
  // On the window: at either end of the row the button that has the focus goes away.
  useEffect(() => {
    window.addEventListener('keydown', step, { capture: true })
    return () => window.removeEventListener('keydown', step, { capture: true })
  }, [])

  function closeOnBackdrop(event: MouseEvent) {
    if (event.defaultPrevented) return
    if (!(event.target instanceof Element && event.target.matches('[data-backdrop]'))) return
    // A press on a scrollbar counts as one on its element.
    if (event.nativeEvent.offsetX >= event.target.clientWidth || event.nativeEvent.offsetY >= event.target.clientHeight)
      return
    event.preventDefault()
    onClose()
  }

  return (
    <Modal
      className="lightbox"
      data-theme="dark"
      data-window-buttons={desktop.platform === 'darwin' || undefined}
      aria-label={file.name}
      onClose={onClose}
      onMouseDown={closeOnBackdrop}
      firstFocus={(box) => box.querySelector('[data-dialog-close]') ?? box}
    >
      <header>
        {from && <b className="cut">{from.name}</b>}
        {from && (
          <time className="small hush">
            <TimeText at={from.at} />
          </time>
        )}
        <span className="grow cut soft">
          {file.name}, {fileSize(file.size)}
          {position && ` (${position})`}
        </span>
        {saveMenu}
        <Button variant="quiet" icon="download" onClick={onDownload}>
          Download
        </Button>
        <IconButton icon="close" label="Close" data-dialog-close onClick={onClose} />
      </header>
      <div className="lightbox-stage" data-backdrop>
        {onPrevious && <IconButton icon="chevron-left" label="Previous image" data-step="back" onClick={onPrevious} />}
        <div className="lightbox-view" data-backdrop data-full={isFullSize || undefined}>
          <button
            type="button"
            title={isFullSize ? 'Fit to window' : 'Full size'}
            aria-label={isFullSize ? 'Fit image to window' : 'Show image at full size'}
            onClick={() => setEnlargedUrl(isFullSize ? undefined : url)}
          >
            <img src={url} alt={file.name} draggable={false} />
          </button>
        </div>
        {onNext && <IconButton icon="chevron" label="Next image" data-step="on" onClick={onNext} />}
      </div>
    </Modal>
  )
}
