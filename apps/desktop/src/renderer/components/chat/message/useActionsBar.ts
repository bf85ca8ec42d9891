import { useRef, useState } from 'react'
import { type PickerPlace, pickerPlace } from '../emoji'

export type ActionsBar = ReturnType<typeof useActionsBar>

/** A bar sleeps until its row is pointed at or reached by keys: its buttons cost more than the message itself. */
export function useActionsBar() {
  const element = useRef<HTMLDivElement>(null)
  const [isAwake, setAwake] = useState(false)
  const [picker, setPicker] = useState<{ place?: PickerPlace }>()
  const wake = () => setAwake(true)
  const closePicker = () => setPicker(undefined)

  function togglePicker() {
    wake()
    if (picker || !element.current) closePicker()
    else setPicker({ place: placeBeside(element.current) })
  }

  return { element, isAwake, wake, picker, togglePicker, closePicker }
}

function placeBeside(bar: HTMLElement): PickerPlace | undefined {
  const list = bar.closest('[data-message-list]')
  if (!list) return undefined
  const { left, top } = list.getBoundingClientRect()
  const column = { left, right: left + list.clientLeft + list.clientWidth, top }
  return pickerPlace(bar.getBoundingClientRect(), column, { width: innerWidth, height: innerHeight })
}
