/** The key under which something went to the room, which takes each key once. */
export interface SentAs {
  key: string
  content: string
}

/**
 * Whoever tries again with the same has the same key: the first may have arrived, though its answer never came. A box
 * forgets it once its words change: the same words typed anew are a second message.
 */
export function sentAs(content: unknown, before: SentAs | undefined): SentAs {
  const text = JSON.stringify(content)
  return before?.content === text ? before : { key: crypto.randomUUID(), content: text }
}
