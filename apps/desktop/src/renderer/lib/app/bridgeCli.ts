import { createContext, use, useCallback, useState } from 'react'
import type { BridgeCliStatus } from '../../../shared/commandsSpec'
import { useOneAtATime } from '../react/oneAtATime'
import { errorMessage } from '../room/errorMessage'
import { desktop } from './desktop'
import { useOnReturn } from './useOnReturn'

export const BridgeCliContext = createContext({
  read: async () => desktop.bridgeCli?.() ?? null,
  install: () =>
    desktop.installBridgeCli?.() ?? Promise.reject(new Error('Only the installed app carries the bridge.')),
})

export type BridgeCli = ReturnType<typeof useBridgeCli>

/** Whether a new terminal runs the app's programs. `status` is null outside the installed app, and after a failed read. */
export function useBridgeCli() {
  const source = use(BridgeCliContext)
  const [known, setKnown] = useState<{ status?: BridgeCliStatus | null; error?: string }>({})
  const [alone, busy] = useOneAtATime()

  const read = useCallback(() => {
    source.read().then(
      (status) => setKnown({ status }),
      (error) => setKnown({ status: null, error: `Couldn't check varlo-bridge on PATH: ${errorMessage(error)}` }),
    )
  }, [source])
  useOnReturn(read)

  async function install() {
    setKnown(({ status }) => ({ status }))
    await source.install().then(
      (status) => setKnown({ status }),
      (error) => setKnown(({ status }) => ({ status, error: errorMessage(error) })),
    )
  }

  function refresh() {
    setKnown({})
    read()
  }

  const isShown = known.status !== null || known.error !== undefined
  return { ...known, isShown, busy, install: () => alone(install), refresh }
}
