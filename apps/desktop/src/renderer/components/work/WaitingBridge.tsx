import { useEffect, useState } from 'react'
import { desktop } from '../../lib/app/desktop'
import type { Machine } from '../../lib/room/records'
import { Notice } from '../Notice'

const LOOK_EVERY_MS = 10_000

/** Says on a computer whose bridge was copied from another, or to it, why nothing runs there. */
export function WaitingBridge({ machineId }: Pick<Machine, 'machineId'>) {
  const [waiting, setWaiting] = useState<{ machineId: string; hostname: string } | null>()
  useEffect(() => {
    let isOver = false
    const look = async () => {
      const answer = await desktop.bridgeWaitsFor?.().catch(() => null)
      if (!isOver) setWaiting(answer)
    }
    void look()
    const timer = setInterval(look, LOOK_EVERY_MS)
    return () => {
      isOver = true
      clearInterval(timer)
    }
  }, [])
  if (waiting?.machineId !== machineId) return null
  return (
    <Notice tone="waiting" role="status">
      This link is in use on {waiting.hostname}. This computer's bridge takes no orders until the one there is offline.
      For both to work, open Settings, Setup, run setup again, and choose Replace pairing.
    </Notice>
  )
}
