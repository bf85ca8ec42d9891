import type { Store } from '../react/store'

/** What a box holds whose words leave it as soon as they are sent. */
interface Sending<Draft> {
  draft: Draft
  /** Sent, but without an answer yet: the window may close before the room is back. */
  unanswered: Draft[]
}

interface DraftKind<Draft> {
  empty: Draft
  /** What came back, ahead of whatever the box holds by now. */
  withRefused: (sent: Draft, now: Draft) => Draft
}

/**
 * Takes what is sent out of its box. Call what it gives with whether the room has taken it. Each is one change, since a
 * window that closes between two would lose the words, or give them back twice.
 */
export function sendFrom<Draft, Content extends Sending<Draft>>(
  box: Store<Content>,
  sent: Draft,
  { empty, withRefused }: DraftKind<Draft>,
): (isTaken: boolean) => void {
  const before = box.read()
  box.write({ ...before, draft: empty, unanswered: [...before.unanswered, sent] })
  return (isTaken) => {
    const now = box.read()
    const unanswered = now.unanswered.filter((other) => other !== sent)
    box.write({ ...now, draft: isTaken ? now.draft : withRefused(sent, now.draft), unanswered })
  }
}
