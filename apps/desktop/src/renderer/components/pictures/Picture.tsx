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
export function Picture({ src, alt, onSize, onTooLarge, onError, ...image }: PictureProps) {
  // Stays when the address changes: that is a new link to the same picture. Another picture needs another component.
  const [shown, setShown] = useState(() => knownSmallPicture(src))

  async function judge({ currentTarget }: SyntheticEvent<HTMLImageElement>) {
    if (shown) return
    const size = { width: currentTarget.naturalWidth, height: currentTarget.naturalHeight }
    if (isTooLarge(size)) return onTooLarge?.()
    onSize?.(size, currentTarget)
    if (isCheap(size)) return setShown(src)
    const small = await smallPicture(src, size)
    if (small) setShown(small)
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
      onError={(event) => {
        setShown(undefined)
        onError?.(event)
      }}
    />
  )
}
