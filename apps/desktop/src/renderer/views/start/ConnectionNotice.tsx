import { useConvex } from 'convex/react'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { Icon } from '../../components/Icon'
import { errorMessage } from '../../lib/room/errorMessage'
import { useUpdateProgress } from './useUpdateProgress'

// A new token reconnects for a moment, and that is nothing to tell.
const GRACE_MS = 1000
const LOOK_AGAIN_MS = 2000

/** Says so while the room can't be reached. What the person does meanwhile is sent once it is back. */
export function ConnectionNotice() {
  const client = useConvex()
  const isConnected = useSyncExternalStore(
    useCallback((listener) => client.subscribeToConnectionState(listener), [client]),
    () => client.connectionState().isWebSocketConnected,
  )
  // An open dialog hides the page from screen readers, but for what is marked live.
  return <div aria-live="polite">{!isConnected && <Disconnected address={client.url} />}</div>
}

function Disconnected({ address }: { address: string }) {
  const [trouble, setTrouble] = useState<{ reason?: string }>()
  const progress = useUpdateProgress()

  useEffect(() => {
    let isOver = false
    let timer = setTimeout(async function look() {
      setTrouble((known) => known ?? {})
      const reason = await reviveLocalRoom(address)
      if (isOver) return
      setTrouble({ reason })
      timer = setTimeout(look, LOOK_AGAIN_MS)
    }, GRACE_MS)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [address])

  if (!trouble) return null
  return (
    <p className="connection-notice">
      <Icon name="offline" size={16} />
      <span>
        <b>Can't reach the room.</b> {progress ?? trouble.reason ?? 'Reconnecting…'}
      </span>
    </p>
  )
}

/** Resolves to the reason when the room on this computer can't be started. */
async function reviveLocalRoom(address: string): Promise<string | undefined> {
  if (!globalThis.varloSignIn) return undefined
  try {
    const { url } = await globalThis.varloSignIn.room()
    // A backup that was put in the place of a new room has an address of its own, which only a new page connects to.
    if (url !== address) location.reload()
  } catch (error) {
    return errorMessage(error)
  }
  // The client waits up to 24 seconds between tries, unless it hears that the network is back.
  window.dispatchEvent(new Event('online'))
  return undefined
}
