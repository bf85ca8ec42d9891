import type { ComponentType } from 'react'
import type { Drawer, ViewRoute } from '../lib/routes'
import type { ShellDialog } from '../lib/shellDialogs'

// Everything that the shell can show. Each component is given the fields of its route, drawer or dialog.

type Screens<Kinds extends { name: string }, Extra = unknown> = {
  [Kind in Kinds as Kind['name']]?: ComponentType<Omit<Kind, 'name'> & Extra>
}

export const VIEWS: Screens<ViewRoute> = {}

export const DRAWERS: Screens<Drawer, { onClose: () => void }> = {}

export const DIALOGS: Screens<ShellDialog, { onClose: () => void }> = {}
