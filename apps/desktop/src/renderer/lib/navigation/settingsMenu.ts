import { useEffect } from 'react'
import { desktop } from '../app/desktop'

/** Ties the app menu's "Settings…" to a home's own way of opening them. */
export function useSettingsMenu(openSettings: () => void): void {
  useEffect(() => {
    // Chosen while there was no window, the request has waited in the main process.
    void desktop.takeOpenSettings?.().then((isAsked) => isAsked && openSettings())
    return desktop.onOpenSettings?.(openSettings)
  }, [openSettings])
}
