import type { Store } from '../react/store'

// Most answers come sooner, and leave nothing to write.
const ANSWER_SOON_MS = 1000

/** Lists what was sent, once its answer takes long: the window may close before. Call what it gives when that is there. */
export function noteUnanswered<Sent>(unanswered: Store<Sent[]>, sent: Sent): () => void {
  const timer = setTimeout(() => unanswered.write([...unanswered.read(), sent]), ANSWER_SOON_MS)
  return () => {
    clearTimeout(timer)
    const others = unanswered.read().filter((other) => other !== sent)
    if (others.length < unanswered.read().length) unanswered.write(others)
  }
}
