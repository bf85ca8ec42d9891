import { useEffect, useState } from 'react'

const LOOK_EVERY_MS = 500

/** What to say while the room on this computer brings its data up to date, which can take a large one minutes. */
export function useUpdateProgress(): string | undefined {
  const [share, setShare] = useState<number | null>(null)
  useEffect(() => {
    const look = () => globalThis.varloSignIn?.updateProgress().then(setShare, () => setShare(null))
    const timer = setInterval(look, LOOK_EVERY_MS)
    return () => clearInterval(timer)
  }, [])
  return share === null ? undefined : `Updating the room: ${Math.floor(share * 100)} %`
}
