import { errorMessage } from '../../../lib/room/errorMessage'

export type DocSaveResult = { version: number } | { conflict: string }

interface Revision {
  content: string
  rev: string
}

interface SaveQueueOptions {
  base: number
  send(content: string, base: number): Promise<DocSaveResult>
  /** The Doc as it is now. */
  latest(): Revision
  onBusy?(isBusy: boolean): void
  /** `more` when another save follows at once. */
  onResult(outcome: Revision & { result: DocSaveResult; more: boolean }): void
}

export type SaveQueue = ReturnType<typeof saveQueue>

/** One save at a time: two would carry the same base, and the room would take the second for someone else's edit. */
export function saveQueue({ base, send, latest, onBusy, onResult }: SaveQueueOptions) {
  let isOut = false
  let isWaiting = false
  let running = Promise.resolve()

  async function run(first: Revision): Promise<void> {
    isOut = true
    onBusy?.(true)
    let sent: Revision | undefined = first
    while (sent) {
      const result: DocSaveResult = await send(sent.content, base).catch((error) => ({ conflict: errorMessage(error) }))
      if ('version' in result) base = result.version
      const now: Revision = isWaiting && 'version' in result ? latest() : sent
      const next: Revision | undefined = now.content === sent.content ? undefined : now
      isWaiting = false
      isOut = next !== undefined
      onResult({ ...sent, result, more: isOut })
      sent = next
    }
    onBusy?.(false)
  }

  return {
    /** Resolves when no save is out any more. */
    request(content: string, rev: string): Promise<void> {
      if (isOut) isWaiting = true
      else running = run({ content, rev })
      return running
    },
    base: () => base,
    setBase(version: number): void {
      base = version
    },
    busy: () => isOut,
  }
}
