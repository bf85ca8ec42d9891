import { type RefObject, useCallback, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { InboxEntry } from './inboxLayout'

export type RowMenuKind = 'snooze' | 'wheel'

export interface OpenMenu {
  entryId: string
  kind: RowMenuKind
}

/** Which row the keys act on, and whose menu is open. */
export interface Cursor {
  focused: InboxEntry | undefined
  menu: OpenMenu | undefined
  /** These three stay the same functions. */
  focusRow(entryId: string | undefined): void
  openMenu(menu: OpenMenu): void
  closeMenu(): void
}

/** It keeps its place in the list when a row leaves, so that one key works off row after row. */
export function useCursor(entries: InboxEntry[], list: RefObject<HTMLElement | null>, mayScroll: boolean): Cursor {
  const [focus, setFocus] = useState(0)
  const [menu, setMenu] = useState<OpenMenu>()
  const [placed, setPlaced] = useState(entries)
  if (entries !== placed) {
    setPlaced(entries)
    // Keys act on the row that has the input focus. When rows move, the mark must not slide to another one, not even for
    // a moment: the row's A would have to be read anew.
    const held = entries.findIndex(({ id }) => id === entryIdAt(document.activeElement))
    if (held >= 0) setFocus(held)
  }
  const index = Math.max(0, Math.min(focus, entries.length - 1))
  const withMenu = menu && entries.find(({ id }) => id === menu.entryId)
  if (menu && !withMenu) setMenu(undefined)

  const drawn = useRef(entries)
  const focusRow = useCallback((entryId: string | undefined) => {
    const found = drawn.current.findIndex(({ id }) => id === entryId)
    if (found >= 0) setFocus(found)
  }, [])
  const closeMenu = useCallback(() => setMenu(undefined), [])

  useLayoutEffect(() => {
    drawn.current = entries
  }, [entries])

  const showMarked = useEffectEvent(() => {
    if (mayScroll) list.current?.querySelector('[data-focused]')?.scrollIntoView({ block: 'nearest' })
  })
  useLayoutEffect(() => showMarked(), [index, entries.length])

  return { focused: withMenu ?? entries[index], menu, focusRow, openMenu: setMenu, closeMenu }
}

/** Of the row whose open button this is. */
export function entryIdAt(element: Element | null): string | undefined {
  return element?.getAttribute('data-entry') ?? undefined
}

export function openButtonOf(id: string, list: HTMLElement | null): HTMLElement | undefined {
  return list?.querySelector<HTMLElement>(`[data-entry="${CSS.escape(id)}"]`) ?? undefined
}

/** Scrolls to the row if it wasn't: a key must not allow a command that lies above or below the view. */
export function wasInSight(id: string, list: HTMLElement | null): boolean {
  const row = openButtonOf(id, list)?.parentElement
  const view = list?.parentElement?.getBoundingClientRect()
  if (!row || !view) return false
  const { top, bottom, height } = row.getBoundingClientRect()
  const seen = Math.min(bottom, view.bottom) - Math.max(top, view.top)
  // One that is longer than the view can't be seen whole, and scrolling stops at whole pixels.
  if (seen > Math.min(height, view.height * 0.8) - 1) return true
  row.scrollIntoView({ block: 'nearest' })
  return false
}
