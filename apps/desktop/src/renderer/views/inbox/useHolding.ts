import { useConvex } from 'convex/react'
import { useEffect, useMemo } from 'react'
import type { InboxLists, InboxRow } from '../../lib/room/records'
import { errorMessage, useSession, useToast } from '../../lib/session'
import { playCue } from '../../lib/signals/sound'
import { counted, formatTime } from '../../lib/words/format'
import { type PendingAction, pendingActions, sendAction, UNDO_MS } from '../../lib/work/pendingActions'
import { rowId } from './rowRules'

export interface Holding {
  /** Gives the function that takes it back, as Undo does. */
  settle(row: InboxRow): () => void
  settleAll(rows: InboxRow[]): void
  snooze(row: InboxRow, until: number): void
}

/** Settling and snoozing: the row goes at once, and the room hears of it when the time for Undo is over. */
export function useHolding(inbox: InboxLists | undefined): Holding {
  const client = useConvex()
  const { teamId, me } = useSession()
  const { memberId } = me
  const { show } = useToast()
  useStaleCheck(inbox)

  return useMemo(() => {
    const commit = (action: PendingAction) => sendAction(client, action).catch((error) => show(errorMessage(error)))

    /** With `until` it snoozes. False for a row that is held already. */
    function hold(row: InboxRow, until?: number): boolean {
      const args = row.taskId ? { taskId: row.taskId } : { runId: row.runId }
      const { changedAt } = row
      const held = { id: rowId(row), teamId, memberId, deadline: Date.now() + UNDO_MS, changedAt }
      if (until === undefined) return pendingActions.queue({ ...held, kind: 'settle', args }, commit)
      return pendingActions.queue({ ...held, kind: 'snooze', args: { ...args, until } }, commit)
    }

    function offerUndo(text: string, rows: InboxRow[]): () => void {
      const undo = () => {
        for (const row of rows) pendingActions.cancel(rowId(row))
      }
      const close = show(text, true, { label: 'Undo', onClick: undo, ms: UNDO_MS })
      return () => {
        close()
        undo()
      }
    }

    return {
      settle(row) {
        playCue('settle')
        return hold(row) ? offerUndo(`Settled “${row.title}”`, [row]) : () => {}
      },
      settleAll(rows) {
        playCue('settle')
        const held = rows.filter((row) => hold(row))
        if (held.length > 0) offerUndo(`Settled ${counted(held.length, 'finished task')}`, held)
      },
      snooze(row, until) {
        if (hold(row, until)) offerUndo(`Snoozed “${row.title}” until ${formatTime(until)}`, [row])
      },
    }
  }, [client, teamId, memberId, show])
}

/** Nobody may put away what they haven't seen: a row that changes while it is held comes back. */
function useStaleCheck(inbox: InboxLists | undefined): void {
  const { show } = useToast()
  useEffect(() => {
    for (const row of inbox ? [...inbox.needsYou, ...inbox.working, ...inbox.done] : []) {
      const [action] = pendingActions.stale([{ id: rowId(row), changedAt: row.changedAt }])
      if (!action || !pendingActions.cancel(action.id)) continue
      show(`“${row.title}” changed, so it wasn't ${action.kind === 'settle' ? 'settled' : 'snoozed'}.`)
    }
  }, [inbox, show])
}
