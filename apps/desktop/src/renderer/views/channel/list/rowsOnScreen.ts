// In heights of the list, to either side of what is in sight.
const DRAWN_AHEAD = 1.5
const KEPT_BEHIND = 3

export interface RowsToDraw {
  inSight: string[]
  /** Nearest first. */
  ahead: string[]
  kept: Set<string>
}

export function rowsToDraw(list: HTMLElement, rows: HTMLElement): RowsToDraw {
  const { top, bottom, height } = list.getBoundingClientRect()
  const idsBetween = (from: number, to: number) => rowsBetween(rows, from, to).map((row) => row.dataset.row ?? '')
  const above = idsBetween(top - height * DRAWN_AHEAD, top).reverse()
  const below = idsBetween(bottom, bottom + height * DRAWN_AHEAD)
  return {
    inSight: idsBetween(top, bottom),
    ahead: [above, below]
      .flatMap((ids) => [...ids.entries()])
      .sort(([one], [other]) => one - other)
      .map(([, id]) => id),
    kept: new Set(idsBetween(top - height * KEPT_BEHIND, bottom + height * KEPT_BEHIND)),
  }
}

/** The rows that reach into that stretch of the window. */
export function rowsBetween(blocks: HTMLElement, top: number, bottom: number): HTMLElement[] {
  return childrenBetween(blocks, top, bottom).flatMap((block) => childrenBetween(block, top, bottom))
}

function childrenBetween({ children }: HTMLElement, top: number, bottom: number): HTMLElement[] {
  let first = 0
  for (let end = children.length; first < end; ) {
    const middle = (first + end) >> 1
    if ((children[middle]?.getBoundingClientRect().bottom ?? top) > top) end = middle
    else first = middle + 1
  }
  const found: HTMLElement[] = []
  for (let row = children.item(first); row instanceof HTMLElement; row = row.nextElementSibling) {
    if (row.getBoundingClientRect().top >= bottom) break
    found.push(row)
  }
  return found
}

/** Whether taking the row's content away would take the reader's focus, selection, open menu or open file with it. */
export function isInUse(row: Element): boolean {
  const selection = getSelection()
  if (selection && !selection.isCollapsed && selection.containsNode(row, true)) return true
  return row.matches(':focus-within, :has(textarea, [aria-expanded="true"], [data-in-use])')
}
