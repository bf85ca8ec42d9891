import { type ImgHTMLAttributes, type SyntheticEvent, useState } from 'react'
import { isCheap, isTooLarge, type Points } from './pictureCost'
import { knownSmallPicture, smallPicture } from './smallPictures'

interface PictureProps extends Omit<ImgHTMLAttributes<HTMLImageElement>, 'src' | 'onLoad'> {
  src: string
  alt: string
  /** With the size of the picture itself, whatever is shown of it. */
  onSize?: (size: Points, image: HTMLImageElement) => void
  /** It can't be shown in a list. */
  onTooLarge?: () => void
}

/** A posted picture in a list. Until its size is known it is hidden, for only what is painted gets decoded. */
export function Picture({ src, alt, onSize, onTooLarge, ...image }: PictureProps) {
  const [judged, setJudged] = useState<{ src: string; shown: string }>()
  const shown = judged?.src === src ? judged.shown : knownSmallPicture(src)

  async function judge({ currentTarget }: SyntheticEvent<HTMLImageElement>) {
    if (shown) return
    const size = { width: currentTarget.naturalWidth, height: currentTarget.naturalHeight }
    if (isTooLarge(size)) return onTooLarge?.()
    onSize?.(size, currentTarget)
    if (isCheap(size)) return setJudged({ src, shown: src })
    const small = await smallPicture(src, size)
    if (small) setJudged({ src, shown: small })
    else onTooLarge?.()
  }

  return (
    <img
      {...image}
      src={shown ?? src}
      alt={alt}
      style={shown ? undefined : { visibility: 'hidden' }}
      loading="lazy"
      decoding="async"
      draggable={false}
      onLoad={judge}
    />
  )
}
