import { useEffect, useState } from 'react'

/** Nothing while it is under way. Another address needs another component. */
export function useDownload(url: string): ArrayBuffer | Error | undefined {
  const [result, setResult] = useState<ArrayBuffer | Error>()
  useEffect(() => {
    const life = new AbortController()
    const show = (outcome: ArrayBuffer | Error) => life.signal.aborted || setResult(outcome)
    fetchBytes(url, life.signal).then(show, show)
    return () => life.abort()
  }, [url])
  return result
}

async function fetchBytes(url: string, signal: AbortSignal): Promise<ArrayBuffer> {
  const response = await fetch(url, { signal })
  if (!response.ok) throw new Error(`Download failed (${response.status})`)
  return response.arrayBuffer()
}
