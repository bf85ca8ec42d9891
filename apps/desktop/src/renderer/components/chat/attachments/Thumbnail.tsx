import { type CSSProperties, type Ref, useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { fileSize } from '../../../lib/chat'
import type { MessageAttachment } from '../../../lib/room/records'
import { Picture } from '../../pictures/Picture'
import type { Points } from '../../pictures/pictureCost'
import { Tip } from '../../Tip'
import { type AskForLink, attachmentKey, type FileLink, isFresh } from './links'

const MAX_REMEMBERED = 500
const ASK_AHEAD = '150% 0px'

type Shape = CSSProperties & { '--width': number; '--height': number }

// The room doesn't tell a picture's shape. One that comes into sight again has it at once, and moves nothing.
const knownShapes = new Map<string, Shape>()

interface ThumbnailProps {
  file: MessageAttachment
  url?: string
  onOpen: () => void
  onError?: () => void
  onTooLarge: () => void
  ref?: Ref<HTMLButtonElement>
}

export function Thumbnail({ file, url, onOpen, onError, onTooLarge, ref }: ThumbnailProps) {
  const [shape, setShape] = useState(knownShapes.get(attachmentKey(file)))
  const [failedUrl, setFailedUrl] = useState<string>()

  function noteShape({ width, height }: Points, picture: HTMLImageElement) {
    const found = { '--width': width, '--height': height }
    if (knownShapes.size >= MAX_REMEMBERED) knownShapes.clear()
    knownShapes.set(attachmentKey(file), found)
    // At once: a frame later it may have been scrolled into sight.
    if (!wouldMoveReader(picture)) flushSync(() => setShape(found))
  }

  function fail() {
    setFailedUrl(url)
    onError?.()
  }

  return (
    <Tip label={`${file.name}, ${fileSize(file.size)}`}>
      <button ref={ref} type="button" className="attachment-image" style={shape} disabled={!url} onClick={onOpen}>
        {url && <Picture src={url} alt={file.name} onSize={noteShape} onTooLarge={onTooLarge} onError={fail} />}
        {(!url || url === failedUrl) && <span className="cut">{file.name}</span>}
      </button>
    </Tip>
  )
}

/** A picture of a private place: it asks for its link once it comes near, and again when that runs out. */
export function RestrictedImage({
  file,
  link,
  ...handlers
}: Pick<ThumbnailProps, 'file' | 'onOpen' | 'onTooLarge'> & { link: AskForLink }) {
  const [held, setHeld] = useState<FileLink>()
  const [wasSeen, setSeen] = useState(false)
  const isAsking = useRef(false)
  const justCame = useRef(false)

  async function renew() {
    if (isAsking.current || isFresh(held, Date.now())) return
    isAsking.current = true
    const answer = await link(file.index, false)
    isAsking.current = false
    if (!answer) return
    justCame.current = true
    setHeld(answer)
  }

  useEffect(() => {
    // On a computer whose clock runs ahead every link is stale when it comes, and asking again would never end.
    if (justCame.current) justCame.current = false
    else if (wasSeen) void renew()
  })

  const watch = useCallback((button: HTMLButtonElement) => {
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setSeen(true),
      { root: button.closest('[data-message-list]'), rootMargin: ASK_AHEAD },
    )
    observer.observe(button)
    return () => observer.disconnect()
  }, [])

  return <Thumbnail ref={watch} file={file} url={held?.url} onError={renew} {...handlers} />
}

/** A list holds its end, and the reader's place against what changes out of sight, but not against what is in it. */
function wouldMoveReader(picture: HTMLElement): boolean {
  const list = picture.closest('[data-message-list]')
  if (!list || list.scrollHeight - list.scrollTop - list.clientHeight < 1) return false
  const [box, view] = [picture.getBoundingClientRect(), list.getBoundingClientRect()]
  return box.bottom > view.top && box.top < view.bottom
}
