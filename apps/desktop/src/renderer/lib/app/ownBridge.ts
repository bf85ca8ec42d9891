import { useEffect, useState } from 'react'
import { desktop } from './desktop'

/** What a person types to run the bridge that came with this window. Nothing while it is asked for, and where none did. */
export function useOwnBridge(): string | undefined {
  const [command, setCommand] = useState<string>()
  useEffect(() => void desktop.bridgeCommand?.().then((answer) => setCommand(answer ?? undefined)), [])
  return command
}
