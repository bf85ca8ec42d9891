import { type RefObject, useEffect, useState } from 'react'

const listeners = new WeakMap<Element, (isNear: boolean) => void>()
let observer: IntersectionObserver | undefined

/** Whether an element of a scrolling list is in view, or about to be. `atFirst` holds until the page has been laid out. */
export function useIsNear(element: RefObject<Element | null>, atFirst: boolean): boolean {
  const [isNear, setNear] = useState(atFirst)
  useEffect(() => (element.current ? observe(element.current, setNear) : undefined), [element])
  return isNear
}

function observe(element: Element, listener: (isNear: boolean) => void): () => void {
  observer ??= new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) listeners.get(target)?.(isIntersecting)
    },
    { scrollMargin: '300px' },
  )
  listeners.set(element, listener)
  observer.observe(element)
  return () => observer?.unobserve(element)
}
