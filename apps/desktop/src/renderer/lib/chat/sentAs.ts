/** The key under which something went to the room, which takes each key once. */
export interface SentAs {
  key: string
  content: string
  files?: string
}

/**
 * Whoever tries again with the same has the same key: the first may have arrived, though its answer never came. A box
 * forgets it once its words change: the same words typed anew are a second message.
 */
export function sentAs(content: unknown, before: SentAs | undefined, files: { storageId: string }[] = []): SentAs {
  const now = { content: JSON.stringify(content), files: files.map(({ storageId }) => storageId).join(' ') }
  // A window that closes loses the files of its boxes, and the words that come back would be posted again without them.
  const isSame = before?.content === now.content && (now.files === '' || now.files === before.files)
  return isSame ? before : { key: crypto.randomUUID(), ...now }
}
