import type { Room } from './room'

const MAX_UNANSWERED = 20

/** A restart opens two watches for each of thousands of messages. All at once, they would hold up the room for everyone. */
export function pacedWatch(room: Room): Room['watch'] {
  const waiting = new Set<() => void>()
  const unanswered = new Set<() => void>()

  function startMore(): void {
    if (unanswered.size > 0) return
    for (const start of waiting) {
      if (unanswered.size >= MAX_UNANSWERED) return
      waiting.delete(start)
      unanswered.add(start)
      start()
    }
  }

  return (fn, args, onUpdate, onError) => {
    let unwatch = () => {}
    function start(): void {
      unwatch = room.watch(fn, args, answering(onUpdate), answering(onError))
    }
    function answering<T>(listener: (value: T) => void) {
      return (value: T) => {
        listener(value)
        if (unanswered.delete(start)) startMore()
      }
    }
    waiting.add(start)
    startMore()
    return () => {
      waiting.delete(start)
      unwatch()
      if (unanswered.delete(start)) startMore()
    }
  }
}
