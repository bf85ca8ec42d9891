import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { EmojiPicker, type PickerPlace, pickerPlace } from '../chat/emoji'
import { onFirstClick } from '../doubleClick'
import { IconButton } from '../IconButton'

export function EmojiButton({ onPick }: { onPick: (emoji: string) => void }) {
  const button = useRef<HTMLButtonElement>(null)
  const [picker, setPicker] = useState<{ place?: PickerPlace }>()

  function pick(emoji: string) {
    // First, since the picker hands the focus back to this button as it goes.
    flushSync(() => setPicker(undefined))
    onPick(emoji)
  }

  return (
    <>
      <IconButton
        ref={button}
        icon="smile"
        label="Add an emoji"
        hint="Emoji"
        aria-haspopup="dialog"
        aria-expanded={picker !== undefined}
        onClick={onFirstClick(({ currentTarget }) =>
          setPicker(picker ? undefined : { place: placeInColumn(currentTarget) }),
        )}
      />
      {picker && (
        <EmojiPicker
          above
          anchor={button.current}
          place={picker.place}
          onPick={pick}
          onClose={() => setPicker(undefined)}
        />
      )}
    </>
  )
}

function placeInColumn(button: HTMLElement): PickerPlace | undefined {
  const column = button.closest('.composer')?.parentElement?.getBoundingClientRect()
  return column && pickerPlace(button.getBoundingClientRect(), column, { width: innerWidth, height: innerHeight })
}
