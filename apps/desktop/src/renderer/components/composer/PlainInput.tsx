import { type ComponentProps, type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { caretToEnd } from '../chat/caretToEnd'
import './Composer.css'

interface PlainInputProps extends Omit<ComponentProps<'textarea'>, 'onChange' | 'onSubmit' | 'ref'> {
  ref?: Ref<HTMLTextAreaElement>
  onChange: (text: string) => void
  onSubmit: () => unknown
}

/** The text of a message box without mentions, for a `composer-line`. Enter alone sends. */
export function PlainInput({ ref, onChange, onSubmit, ...rest }: PlainInputProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  // biome-ignore lint/style/noNonNullAssertion: it is drawn by then
  useImperativeHandle(ref, () => box.current!)
  useLayoutEffect(() => caretToEnd(box.current), [])

  function press(event: KeyboardEvent) {
    const isAlone = !(event.shiftKey || event.altKey || event.metaKey || event.ctrlKey)
    if (event.key !== 'Enter' || !isAlone || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A refused text comes back into the box, and a held key would send it over and over.
    if (!event.repeat) onSubmit()
  }

  return (
    <textarea
      dir="auto"
      {...rest}
      ref={box}
      rows={1}
      className="composer-input"
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={press}
    />
  )
}
