import type { ComponentProps, KeyboardEvent } from 'react'
import './Composer.css'

interface PlainInputProps extends Omit<ComponentProps<'textarea'>, 'onChange' | 'onSubmit'> {
  onChange: (text: string) => void
  onSubmit: () => unknown
}

/** The text of a message box without mentions, for a `composer-line`. Enter alone sends. */
export function PlainInput({ onChange, onSubmit, ...rest }: PlainInputProps) {
  function press(event: KeyboardEvent) {
    const isAlone = !(event.shiftKey || event.altKey || event.metaKey || event.ctrlKey)
    if (event.key !== 'Enter' || !isAlone || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A refused text comes back into the box, and a held key would send it over and over.
    if (!event.repeat) onSubmit()
  }

  return (
    <textarea
      {...rest}
      rows={1}
      className="composer-input"
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={press}
    />
  )
}
