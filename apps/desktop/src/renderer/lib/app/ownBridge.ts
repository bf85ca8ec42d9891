import { useEffect, useState } from 'react'
import { isRoomHere } from '../room/room'
import { desktop } from './desktop'

/** What a person types to run the bridge that came with this window. Nothing while it is asked for, and where none did. */
export function useOwnBridge(): string | undefined {
  const [command, setCommand] = useState<string>()
  useEffect(() => void desktop.bridgeCommand?.().then((answer) => setCommand(answer ?? undefined)), [])
  return command
}

/** Without a window of its own, the app leaves it to the person to link and run the one computer that this room can have. */
export function useOnlyBridge(): string | undefined {
  const ownBridge = useOwnBridge()
  return isRoomHere && !desktop.pairThisComputer ? ownBridge : undefined
}
