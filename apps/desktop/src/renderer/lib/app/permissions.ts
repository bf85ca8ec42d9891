import { useCallback, useState } from 'react'
import type { PermissionKind, PermissionsState } from '../../../shared/permissionsSpec'
import { desktop } from './desktop'
import { useOnReturn } from './useOnReturn'

export interface PermissionAccess {
  read(): Promise<PermissionsState | null>
  ask(kind: PermissionKind): Promise<PermissionsState | null>
  /** Opens its page of the system's settings. */
  open(kind: PermissionKind): unknown
  drag(): void
  testNotification(): unknown
}

export const desktopPermissions: PermissionAccess = {
  read: async () => desktop.permissions?.() ?? null,
  ask: async (kind) => (kind === 'microphone' || kind === 'camera' ? (desktop.askPermission?.(kind) ?? null) : null),
  open: (kind) => desktop.openPermission?.(kind),
  drag: () => desktop.dragApp?.(),
  testNotification: () => desktop.testNotification?.(),
}

/** Null until it is read, and outside the app. A read that fails leaves the last state. */
export function usePermissions({ read }: PermissionAccess) {
  const [state, setState] = useState<PermissionsState | null>(null)
  const refresh = useCallback(() => void read().then(setState, () => {}), [read])
  useOnReturn(refresh)
  return { state, setState, refresh }
}
