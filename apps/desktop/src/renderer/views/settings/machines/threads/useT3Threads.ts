import type { T3ShareRequest } from '@varlo/protocol/t3Sharing'
import { createContext, useCallback, useEffect, useRef, useState } from 'react'
import type { T3ThreadsView } from '../../../../../shared/t3ThreadsView'
import { desktop } from '../../../../lib/app/desktop'
import { errorMessage } from '../../../../lib/room/errorMessage'

const T3_REFRESH_MS = 10_000

/** This computer's own bridge. Nothing of the list comes from the room or goes there. */
export interface T3ThreadsSource {
  read(): Promise<T3ThreadsView>
  share(request: T3ShareRequest): Promise<T3ThreadsView>
  pairedMachine(): Promise<string | null | undefined>
}

export const T3ThreadsContext = createContext(desktopSource())

export function useT3Threads(source: T3ThreadsSource) {
  const [view, setView] = useState<T3ThreadsView>()
  const latest = useRef(0)

  /** The answer of a save outranks every read that began before it. */
  const replace = useCallback((next: T3ThreadsView) => {
    latest.current++
    setView(next)
  }, [])

  const refresh = useCallback(async () => {
    const turn = ++latest.current
    const read = await source.read().catch((error) => ({ state: 'unavailable', error: errorMessage(error) }) as const)
    if (turn === latest.current) setView(read)
  }, [source])

  useEffect(() => {
    void refresh()
    const timer = setInterval(refresh, T3_REFRESH_MS)
    window.addEventListener('focus', refresh)
    return () => {
      latest.current++
      clearInterval(timer)
      window.removeEventListener('focus', refresh)
    }
  }, [refresh])

  return { view, refresh, replace }
}

function desktopSource(): T3ThreadsSource | undefined {
  const { t3Threads, shareT3Threads, bridgePairing } = desktop
  if (!t3Threads || !shareT3Threads) return undefined
  return {
    read: async () => (await t3Threads()) ?? { state: 'unavailable', error: "The app didn't answer." },
    share: shareT3Threads,
    async pairedMachine() {
      const pairing = await bridgePairing?.().catch(() => null)
      return pairing?.status === 'paired' ? pairing.machineId : undefined
    },
  }
}
