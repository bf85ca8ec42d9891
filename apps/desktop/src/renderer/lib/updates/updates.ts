import { useEffect, useState } from 'react'
import type { LoginItemState, UpdateState } from '../../../shared/updateSpec'
import { desktop } from '../app/desktop'

/** Nothing until the main process has answered, and outside the app. */
export function useUpdates(): UpdateState | undefined {
  const [state, setState] = useState<UpdateState>()
  useEffect(() => {
    void desktop.updateState?.().then((first) => first && setState(first))
    return desktop.onUpdateState?.(setState)
  }, [])
  return state
}

export async function checkForUpdates(): Promise<UpdateState | undefined> {
  return (await desktop.checkForUpdates?.()) ?? undefined
}

/** False when nothing is ready any more. */
export async function restartToUpdate(): Promise<boolean> {
  return (await desktop.restartToUpdate?.()) ?? false
}

/** Null when the bridge didn't say. */
export async function restartTerminals(): Promise<number | null> {
  return desktop.restartTerminals ? desktop.restartTerminals().catch(() => null) : 0
}

/** The app doesn't restart by itself during a call. */
export function reportInCall(inCall: boolean): void {
  desktop.setInCall?.(inCall).catch(() => {})
}

export function useOpenAtLogin(): [LoginItemState | undefined, (on: boolean) => Promise<void>] {
  const [state, setState] = useState<LoginItemState>()
  useEffect(() => void desktop.openAtLogin?.().then((first) => first && setState(first)), [])
  async function set(on: boolean) {
    const changed = await desktop.setOpenAtLogin?.(on)
    if (changed) setState(changed)
  }
  return [state, set]
}
