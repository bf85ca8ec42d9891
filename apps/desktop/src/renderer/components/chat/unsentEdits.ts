import { isRecord } from '@varlo/protocol/isRecord'
import { useEffect, useSyncExternalStore } from 'react'
import type { MentionPick } from '../../lib/chat'
import { type BoxKind, unsentIn } from '../../lib/preferences/unsent'
import { createStore, type Store } from '../../lib/react/store'

export interface Written {
  text: string
  picks: MentionPick[]
}

interface Edit {
  /** Where the editor stands. Of several in one place only the newest is open, and the others come after it. */
  place: string
  /** Once something was changed. */
  written?: Written
}

/** By message, the newest last. */
type Edits = Record<string, Edit>

const EDITS: BoxKind<Edits> = {
  empty: {},
  isEmpty: (edits) => Object.values(edits).every(({ written }) => !written),
  read: (stored) =>
    isRecord(stored)
      ? Object.fromEntries(Object.entries(stored).filter((entry): entry is [string, Edit] => isHalfMade(entry[1])))
      : undefined,
  join: (earlier, since) => ({ ...earlier, ...since }),
}

const editsOf = (me: string) => unsentIn(me, 'edits', EDITS)

// One that comes back by itself takes no focus: whoever types then means the message box.
const asked = createStore<string | undefined>(undefined)

/** Opens a message's editor, or leads into the one that stands there already. One from another place comes here. */
export function openEditor(me: string, messageId: string, place: string): void {
  const { [messageId]: edit, ...others } = editsOf(me).read()
  editsOf(me).write({ ...others, [messageId]: { ...edit, place } })
  asked.write(messageId)
}

export function useIsAskedFor(messageId: string): boolean {
  return useSyncExternalStore(asked.subscribe, () => asked.read() === messageId)
}

export function noteEntered(): void {
  asked.write(undefined)
}

/** Without words, the message is as it was. */
export function keepEdit(me: string, messageId: string, written: Written | undefined): void {
  const edits = editsOf(me).read()
  const edit = edits[messageId]
  if (edit && edit.written !== written) editsOf(me).write({ ...edits, [messageId]: { ...edit, written } })
}

export function dropEdit(me: string, messageId: string): void {
  const { [messageId]: dropped, ...others } = editsOf(me).read()
  if (dropped) editsOf(me).write(others)
}

export function unsentEdit(me: string, messageId: string): Written | undefined {
  return editsOf(me).read()[messageId]?.written
}

/** The words alone. */
export function unsentEditText(me: string, messageId: string): Store<string> {
  return {
    read: () => unsentEdit(me, messageId)?.text ?? '',
    write: (text) => (text === '' ? dropEdit(me, messageId) : keepEdit(me, messageId, { text, picks: [] })),
    subscribe: editsOf(me).subscribe,
  }
}

export function useIsBeingEdited(me: string, messageId: string, place: string): boolean {
  const edits = editsOf(me)
  const isOpen = useSyncExternalStore(edits.subscribe, () => {
    const [newest] = Object.entries(edits.read()).findLast(([, edit]) => edit.place === place) ?? []
    return newest === messageId
  })

  // An edit in which nothing was changed ends with its editor.
  useEffect(() => {
    if (!isOpen) return
    return () => {
      const edit = edits.read()[messageId]
      if (edit?.place === place && !edit.written) dropEdit(me, messageId)
    }
  }, [isOpen, edits, me, messageId, place])
  return isOpen
}

function isHalfMade(edit: unknown): edit is Edit {
  return isRecord(edit) && typeof edit.place === 'string' && isRecord(edit.written) && Array.isArray(edit.written.picks)
}
