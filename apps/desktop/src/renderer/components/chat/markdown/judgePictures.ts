import { isTooLargeAsItIs } from '../../pictures/pictureCost'
import { element } from './textNodes'

/** Shows each picture once its size is known, and one that would hold the window as a link. Returns its end. */
export function judgePictures(box: HTMLElement): () => void {
  function judge({ target: picture }: Event) {
    if (!(picture instanceof HTMLImageElement)) return
    if (!isTooLargeAsItIs({ width: picture.naturalWidth, height: picture.naturalHeight })) {
      picture.dataset.judged = ''
      return
    }
    const words = picture.alt || picture.src
    const isLinked = picture.closest('a') !== null
    const link = { href: picture.src, target: '_blank', rel: 'noopener noreferrer' }
    picture.replaceWith(isLinked ? words : element('a', words, link))
  }

  // It doesn't bubble.
  box.addEventListener('load', judge, { capture: true })
  return () => box.removeEventListener('load', judge, { capture: true })
}
