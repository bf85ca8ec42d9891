import { api } from '@varlo/backend/api'
import { createContext, type ReactNode, use, useMemo } from 'react'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { Conversation } from '../../lib/room/records'
import { useSoftZozuQuery } from '../../lib/session'

/** From a channel's name in lower case to its id. */
type ChannelReferences = ReadonlyMap<string, string>

interface ChannelMessageRowsProps {
  channels: readonly Conversation[] | undefined
  children: ReactNode
}

const References = createContext<ChannelReferences | undefined>(undefined)

/** Lets the messages inside it share one lookup of channel names, which changes only when a name does. */
export function ChannelMessageRows({ channels = [], children }: ChannelMessageRowsProps) {
  const pairs = useSteadyValue(
    channels
      .filter(({ kind }) => kind !== 'direct')
      .map(({ name, channelId }) => [name.toLowerCase(), channelId] as const),
  )
  const references = useMemo(() => new Map(pairs), [pairs])
  return <References value={references}>{children}</References>
}

/** Asks for the channels itself where no view has done so. */
export function WithChannelReferences({ children }: { children: ReactNode }) {
  return use(References) ? children : <OwnReferences>{children}</OwnReferences>
}

export function useChannelReferences(): ChannelReferences | undefined {
  return use(References)
}

function OwnReferences({ children }: { children: ReactNode }) {
  return <ChannelMessageRows channels={useSoftZozuQuery(api.channels.conversations, {})}>{children}</ChannelMessageRows>
}
