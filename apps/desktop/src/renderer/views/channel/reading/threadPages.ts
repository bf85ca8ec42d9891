interface ThreadPage<Thread> {
  page: Thread[]
  isDone: boolean
  continueCursor: string
}

export interface MergedThreads<Thread> {
  threads: Thread[]
  complete: boolean
  /** Where to ask for the next page. */
  next?: string
  /** Those of the given cursors that still lead from one page to the next. */
  cursors: string[]
}

/** The first page was asked without a cursor, each later one with the next of `cursors`. */
export function mergeThreadPages<Thread extends { message: { messageId: string } }>(
  cursors: string[],
  pages: (ThreadPage<Thread> | undefined)[],
): MergedThreads<Thread> {
  const threads: Thread[] = []
  for (const [index, answer] of pages.entries()) {
    const soFar = { threads, complete: false, cursors: cursors.slice(0, index) }
    if (!answer) return soFar
    const listed = new Set(threads.map(({ message }) => message.messageId))
    threads.push(...answer.page.filter(({ message }) => !listed.has(message.messageId)))
    if (answer.isDone) return { ...soFar, complete: true }
    // A new reply moves its thread to the top, and then the later pages no longer follow this one.
    if (answer.continueCursor !== cursors[index]) return { ...soFar, next: answer.continueCursor }
  }
  return { threads, complete: false, cursors }
}
