import { use, useEffect, useId, useState } from 'react'
import type { T3ThreadsView } from '../../../../../shared/t3ThreadsView'
import { Button } from '../../../../components/Button'
import { Setting } from '../../pieces/Setting'
import { Picker } from './Picker'
import { T3ThreadsContext, type T3ThreadsSource, useT3Threads } from './useT3Threads'
import './threads.css'

const NOT_PAIRED = "Bridge isn't paired with T3 Code. Open T3 Code to pair automatically."

const STOPPED_BY_ROOM =
  'Sharing is stopped on this computer. Resume it to share again, also what was written in shared threads meanwhile.'

const WITHOUT_THREADS: Record<Exclude<T3ThreadsView['state'], 'unavailable'>, string> = {
  bridge_off: "Bridge isn't running on this computer. Nothing is shared.",
  // A stop made on the computer itself, which the room can't lift.
  sharing_stopped: 'Sharing is stopped on this computer. Restart the bridge to share again.',
  no_t3: "T3 Code threads aren't supported by this bridge.",
  not_paired: NOT_PAIRED,
  needs_pairing: NOT_PAIRED,
  connecting: 'Connecting to T3 Code…',
  ready: 'No T3 Code threads on this computer yet.',
}

interface SectionProps {
  machineId: string
  /** By the room, which can resume it. */
  sharingStopped: boolean
}

/** Only in the app, and only on the page of the machine that this computer is. */
export function MachineT3Threads(props: SectionProps) {
  const source = use(T3ThreadsContext)
  return source ? <Section {...props} source={source} /> : null
}

function Section({ machineId, sharingStopped, source }: SectionProps & { source: T3ThreadsSource }) {
  const hintId = useId()
  const { view, refresh, replace } = useT3Threads(source)
  // As it was when the list was read: one that is older than "Resume sharing" must not ask for a restart.
  const [read, setRead] = useState({ view, sharingStopped })
  if (read.view !== view) setRead({ view, sharingStopped })
  const [pairedId, setPairedId] = useState<string | null>()
  useEffect(() => void source.pairedMachine().then(setPairedId), [source])

  const list = view && 'threads' in view ? view : undefined
  if (!view || (list?.machineId ?? pairedId) !== machineId) return null
  const total = list?.state === 'ready' ? list.threads.length + list.missing.length : 0
  const unshared = list?.threads.filter(({ shared }) => !shared).length ?? 0
  const elsewhere = list?.otherEnvironment
  return (
    <Setting label="T3 Code threads on this computer" note={total > 0 && `${total - unshared} of ${total} shared`}>
      <p className="help" id={hintId}>
        Private until you share them here. Varlo Roda gets a shared thread's title, status, messages and tool calls, and
        whoever is in control can message it. Threads started from Varlo Roda are always shared.
      </p>
      {total === 0 && <StateNote view={view} stoppedByRoom={read.sharingStopped} onRetry={refresh} />}
      {elsewhere && (
        <p className="soft">
          {elsewhere} previously shared {elsewhere === 1 ? 'thread' : 'threads'} belonged to another T3 Code
          environment. Select threads below to share again.
        </p>
      )}
      <Picker
        list={total > 0 ? list : undefined}
        share={source.share}
        refresh={refresh}
        replace={replace}
        hintId={hintId}
      />
    </Setting>
  )
}

interface NoteProps {
  view: T3ThreadsView
  stoppedByRoom: boolean
  onRetry: () => unknown
}

function StateNote({ view, stoppedByRoom, onRetry }: NoteProps) {
  if (view.state === 'sharing_stopped' && stoppedByRoom) return <p className="soft">{STOPPED_BY_ROOM}</p>
  if (view.state !== 'unavailable') return <p className="soft">{WITHOUT_THREADS[view.state]}</p>
  return (
    <div className="t3-threads-line">
      <p className="bad" role="alert">
        {view.error}
      </p>
      <Button small onClick={onRetry}>
        Try again
      </Button>
    </div>
  )
}
