import type { ComponentType } from 'react'

interface ScreenProps<Kind extends { name: string }> {
  table: { [Name in Kind['name']]: unknown }
  shown: Kind
  onClose?: () => void
}

/** Draws a table's entry for a route, drawer or dialog, with that record's fields. */
export function Screen<Kind extends { name: string }>({ table, shown, onClose }: ScreenProps<Kind>) {
  const { name, ...fields } = shown
  // The tables' own types tie each entry to the fields of its name.
  const Entry = table[name as Kind['name']] as ComponentType<object>
  return <Entry {...fields} {...(onClose && { onClose })} />
}
