/*
 * Warns admins about cloud machines that couldn't be stopped or whose deletion drags on, each with
 * a button to try again at once. The outer component queries the settings and supplies the clock
 * and the two actions; the view decides which deletions count as stuck. Without settings, or with
 * nothing to report, it renders nothing.
 */
import { api } from '@varlo/backend/api'
import type { ReactNode } from 'react'
import { Button } from '../../../components/Button'
import { Notice } from '../../../components/Notice'
import { useNow } from '../../../lib/react/useNow'
import type { CloudSettings, Machine } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'
import { agoText, MINUTE } from '../../../lib/words/format'
import './cloud.css'

/**
 * A deletion that hasn't been retried may take this long before it is reported.
 */
const STUCK_AFTER_MS = 5 * MINUTE

/** What may still cost money, for admins. */
export function StuckDeletes() {
  // Others than admins pass "skip", so no settings are asked for on their behalf.
  const settings = useZozuQuery(api.cloudMachines.settings, useSession().isAdmin ? {} : 'skip')
  // The second argument is true as long as either list has an entry. It looks at all deletions and
  // not just the stuck ones, because the passing of time alone can turn a quiet one into a stuck
  // one.
  const now = useNow(30_000, Boolean(settings?.deleting.length || settings?.notStopped.length))
  const retry = useAct(api.cloudMachines.remove, { success: 'Retrying the delete' })
  const stopNow = useAct(api.cloudMachines.stop, { success: 'Stopping the cloud machine' })
  return settings && <StuckDeletesView settings={settings} now={now} retry={retry} stopNow={stopNow} />
}

type Action = (which: Pick<Machine, 'machineId'>) => unknown

interface StuckDeletesViewProps {
  settings: Pick<CloudSettings, 'deleting' | 'notStopped'>
  now: number
  retry: Action
  stopNow: Action
}

export function StuckDeletesView({ settings: { deleting, notStopped }, now, retry, stopNow }: StuckDeletesViewProps) {
  // One counted attempt is enough to show a deletion at once. With none, it must be older than the
  // limit: after four minutes it is hidden, after exactly five still hidden, after six it appears.
  const stuck = deleting.filter(({ attempts, since }) => attempts > 0 || now - since > STUCK_AFTER_MS)
  // Machines that didn't stop have no waiting time, so a single one is enough to show the block.
  if (stuck.length === 0 && notStopped.length === 0) return null
  return (
    <div className="cloud-stuck">
      {notStopped.map(({ machineId, name, since, lastError }) => (
        <StuckNote key={machineId} error={lastError} action="Stop now" onPress={() => stopNow({ machineId })}>
          Couldn't stop <span className="digits">{name}</span> ({agoText(since, now)}). It may cost money until it
          stops. The room keeps trying.
        </StuckNote>
      ))}
      {stuck.map(({ machineId, name, since, lastError }) => (
        <StuckNote key={machineId} error={lastError} action="Retry now" onPress={() => retry({ machineId })}>
          Still deleting <span className="digits">{name}</span> (started {agoText(since, now)}). It may cost money until
          the provider confirms it's gone. The room keeps trying.
        </StuckNote>
      ))}
    </div>
  )
}

/**
 * The frame shared by both kinds of note. The error line is left out when there is no text for it.
 */
function StuckNote(props: { error: string | undefined; action: string; onPress: () => unknown; children: ReactNode }) {
  return (
    <Notice tone="waiting" className="cloud-note">
      <div className="grow">
        <p>{props.children}</p>
        {props.error && <p className="help">{props.error}</p>}
      </div>
      <Button small onClick={props.onPress}>
        {props.action}
      </Button>
    </Notice>
  )
}
