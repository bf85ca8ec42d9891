import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { TerminalSize } from '@varlo/protocol'
import type { OptimisticLocalStore } from 'convex/browser'
import type { ConvexReactClient } from 'convex/react'
import type { TeamId, TerminalOutputPage } from '../../../lib/room/records'
import type { InputItem } from '../../../lib/work/terminalInput'

/** All that one screen asks of the room. */
export interface TerminalLink {
  /** Two windows on one terminal are two screens. */
  screenId: string
  send(item: InputItem): Promise<unknown>
  claimReplies(): Promise<unknown>
  resize(size: TerminalSize): Promise<unknown>
  /** Gives the function that ends the subscription. `onPage` is never called before that is returned. */
  watchOutput(afterSeq: number, onPage: (page: TerminalOutputPage) => void): () => void
  /** For when the room has older data back, and numbers new output like what is shown here already. */
  openAnew(): void
}

type TerminalArgs = { teamId: TeamId; terminalId: Id<'terminals'> }

export function linkToTerminal(
  client: ConvexReactClient,
  terminal: TerminalArgs,
  onOutputFailed: (error: unknown) => void,
  openAnew: () => void,
): TerminalLink {
  const screenId = crypto.randomUUID()
  return {
    screenId,
    openAnew,
    send: ({ data, reply }) =>
      client.mutation(api.terminals.input, { ...terminal, data, ...(reply && { reply, screenId }) }),
    claimReplies: () =>
      client.mutation(
        api.terminals.claimReplies,
        { ...terminal, screenId },
        { optimisticUpdate: (store) => nameResponder(store, terminal, screenId) },
      ),
    resize: (size) => client.mutation(api.terminals.resize, { ...terminal, ...size }),
    watchOutput(afterSeq, onPage) {
      const watch = client.watchQuery(api.terminals.output, { ...terminal, afterSeq })
      let isWatching = true
      function read() {
        try {
          const page = isWatching && watch.localQueryResult()
          if (page) onPage(page)
        } catch (error) {
          onOutputFailed(error)
        }
      }
      const unsubscribe = watch.onUpdate(read)
      // The client tells only of changes, and may hold this very page already.
      queueMicrotask(read)
      return () => {
        if (isWatching) unsubscribe()
        isWatching = false
      }
    },
  }
}

/** At once, so that a screen which is about to fit its box isn't first drawn at the program's last size. */
function nameResponder(store: OptimisticLocalStore, terminal: TerminalArgs, responderScreenId: string): void {
  const shown = store.getQuery(api.terminals.get, terminal)
  if (shown) store.setQuery(api.terminals.get, terminal, { ...shown, responderScreenId })
}
