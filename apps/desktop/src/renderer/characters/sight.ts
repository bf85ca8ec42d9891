const listeners = new Map<Element, (isInSight: boolean) => void>()
let observer: IntersectionObserver | undefined

/** Tells the listener whenever the element comes into sight or leaves it, until the function it gives is called. */
export function watchSight(element: Element, listener: (isInSight: boolean) => void): () => void {
  if (!globalThis.IntersectionObserver) return () => {}
  observer ??= new IntersectionObserver(tell)
  listeners.set(element, listener)
  observer.observe(element)
  return () => {
    listeners.delete(element)
    observer?.unobserve(element)
  }
}

function tell(changes: IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting } of changes) listeners.get(target)?.(isIntersecting)
}
