import { useEffect, useState } from 'react'
import { log } from '../../lib/reports/log'
import type { Forwarded } from './spaceStage'

/** Has the desktop forward the first of these addresses that answers, anew for each `attempt`. */
export function useForward(urls: string[] | undefined, attempt: number): Forwarded {
  const key = urls?.join(' ')
  const [outcome, setOutcome] = useState<{ key: string; attempt: number; forwarded: Forwarded }>()

  useEffect(() => {
    const { openSpaceView, closeSpaceView } = globalThis.varlo ?? {}
    if (!key || !openSpaceView) return
    const addresses = key.split(' ')
    let isWanted = true
    const opening = openSpaceView(addresses).catch(() => undefined)
    void opening.then((frameUrl) => {
      if (!isWanted) return
      if (frameUrl) log.info('space', 'view open', { addresses: addresses.length })
      else log.warn('space', 'view unreachable', { addresses: addresses.length })
      setOutcome({ key, attempt, forwarded: frameUrl ? { frameUrl } : 'unreachable' })
    })
    return () => {
      isWanted = false
      opening.then(async (frameUrl) => frameUrl && closeSpaceView?.(frameUrl)).catch(() => {})
    }
  }, [key, attempt])

  if (key === undefined) return undefined
  // Its machine's gateway listens nowhere.
  if (key === '') return 'unreachable'
  if (!globalThis.varlo?.openSpaceView) return 'no_desktop'
  return outcome?.key === key && outcome.attempt === attempt ? outcome.forwarded : undefined
}
