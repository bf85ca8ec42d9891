export const PICKER_SIZE = { width: 304, height: 380 }

const MARGIN = 8
const GAP = 4

export interface PickerPlace {
  width: number
  maxHeight: number
  up: boolean
}

/** On which side of its button the picker opens, and how large it may be inside the column and the window. */
export function pickerPlace(
  button: { top: number; bottom: number },
  column: { left: number; right: number; top?: number },
  view: { width: number; height: number },
): PickerPlace {
  const width = Math.min(PICKER_SIZE.width, column.right - column.left - 2 * MARGIN, view.width - 2 * MARGIN)
  const below = view.height - button.bottom - GAP - MARGIN
  const above = button.top - GAP - MARGIN - Math.max(0, column.top ?? 0)
  const up = below < PICKER_SIZE.height && above > below
  return { width: Math.max(0, width), maxHeight: Math.max(0, Math.min(PICKER_SIZE.height, up ? above : below)), up }
}
