import type { T3ThreadList } from '@varlo/protocol/t3Sharing'
import { memo, useCallback, useMemo, useRef, useState } from 'react'
import type { T3ThreadsView } from '../../../../../shared/t3ThreadsView'
import { Button } from '../../../../components/Button'
import { Checkbox } from '../../../../components/Checkbox'
import { Chip } from '../../../../components/Chip'
import { Input } from '../../../../components/Input'
import { useOneAtATime } from '../../../../lib/react/oneAtATime'
import { useRowsInSight } from '../../../../lib/react/useRowsInSight'
import { errorMessage } from '../../../../lib/room/errorMessage'
import { useToast } from '../../../../lib/signals/toaster'
import { agoText } from '../../../../lib/words/format'
import {
  changeText,
  idsToShare,
  matching,
  type PickerRow,
  pendingChanges,
  pickerRows,
  STATE_LABEL,
  savedText,
  type Wishes,
} from './pickerRules'
import type { T3ThreadsSource } from './useT3Threads'

const ROW_PX = 48
const BOX_PX = 6.5 * ROW_PX

interface PickerProps {
  /** Absent while there is nothing to pick from. The draft outlasts such a moment. */
  list: T3ThreadList | undefined
  share: T3ThreadsSource['share']
  refresh: () => Promise<void>
  replace: (view: T3ThreadsView) => void
  hintId: string
}

export function Picker({ list, share, refresh, replace, hintId }: PickerProps) {
  const toast = useToast()
  const searchBox = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = useState<Wishes>(new Map())
  const [search, setSearch] = useState('')
  const [error, setError] = useState<string>()
  const [alone, isSaving] = useOneAtATime()
  const rows = useMemo(() => (list ? pickerRows(list) : []), [list])
  const changes = useMemo(() => pendingChanges(rows, draft), [rows, draft])
  const wish = useCallback((id: string, shared: boolean) => {
    setDraft((before) => new Map(before).set(id, shared))
    setError(undefined)
  }, [])
  if (!list) return null

  // The button that was pressed goes with the draft.
  function discard() {
    setDraft(new Map())
    setError(undefined)
    searchBox.current?.focus()
  }

  async function save({ machineId, environmentId, revision, ...threads }: T3ThreadList) {
    if (!machineId || !environmentId) return
    setError(undefined)
    try {
      replace(await share({ machineId, environmentId, revision, threads: idsToShare(threads, changes) }))
      discard()
      toast.show(savedText(changes), true)
    } catch (failure) {
      setError(errorMessage(failure))
      await refresh()
    }
  }

  const found = matching(rows, search)
  return (
    <>
      <Input
        ref={searchBox}
        icon="search"
        aria-label="Search T3 Code threads"
        placeholder="Search by title or repo"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      {found.length > 0 ? (
        <Rows rows={found} changes={changes} isSaving={isSaving} onWish={wish} hintId={hintId} />
      ) : (
        <div className="t3-threads-line">
          <p className="soft">No thread matches “{search.trim()}”.</p>
          <Button small onClick={() => [setSearch(''), searchBox.current?.focus()]}>
            Clear search
          </Button>
        </div>
      )}
      {error && (
        <p className="small bad" role="alert">
          {error}
        </p>
      )}
      <div className="t3-threads-line">
        <p className="help grow" role="status">
          {changeText(changes)}
        </p>
        {changes.size > 0 && (
          <Button variant="quiet" disabled={isSaving} onClick={discard}>
            Discard
          </Button>
        )}
        <Button
          variant="primary"
          disabled={changes.size === 0}
          pendingText="Saving"
          onClick={() => alone(() => save(list))}
        >
          {isSaving ? 'Saving…' : 'Save changes'}
        </Button>
      </div>
    </>
  )
}

interface RowsProps {
  rows: PickerRow[]
  changes: Wishes
  isSaving: boolean
  onWish: (id: string, shared: boolean) => void
  hintId: string
}

function Rows({ rows, changes, hintId, ...common }: RowsProps) {
  const { first, end, padding, onScroll } = useRowsInSight({
    count: rows.length,
    rowHeight: ROW_PX,
    boxHeight: BOX_PX,
    spare: 2,
  })
  return (
    <div className="t3-threads" style={{ maxHeight: BOX_PX }} onScroll={onScroll}>
      <ul style={padding} aria-label="T3 Code threads" aria-describedby={hintId}>
        {rows.slice(first, end).map((row, index) => (
          <li key={row.id} style={{ height: ROW_PX }} aria-setsize={rows.length} aria-posinset={first + index + 1}>
            <ThreadRow row={row} isChanged={changes.has(row.id)} {...common} />
          </li>
        ))}
      </ul>
    </div>
  )
}

type RowProps = Pick<RowsProps, 'isSaving' | 'onWish'> & { row: PickerRow; isChanged: boolean }

const ThreadRow = memo(function ThreadRow({ row, isChanged, isSaving, onWish }: RowProps) {
  const { id, title = 'A thread shared from here', thread, shared } = row
  return (
    <>
      <Checkbox
        checked={shared !== isChanged}
        disabled={isSaving || thread?.fromZozu}
        onChange={(next) => onWish(id, next)}
        help={<span title={thread?.projectRoot}>{factsOf(row)}</span>}
      >
        {title}
      </Checkbox>
      {thread?.fromZozu && <Chip icon="lock">From the room</Chip>}
      {isChanged && <Chip>{shared ? 'Will stop sharing' : 'Will share'}</Chip>}
    </>
  )
})

function factsOf({ project, thread }: PickerRow): string {
  const facts = thread
    ? [
        STATE_LABEL[thread.state],
        thread.updatedAt && `changed ${agoText(Date.parse(thread.updatedAt))}`,
        thread.fromZozu && 'started from Varlo Roda, so it stays shared until it ends',
      ]
    : ['not in T3 Code now, shared again if it comes back']
  return [project, ...facts].filter(Boolean).join(', ')
}
