import { api } from '@varlo/backend/api'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MessageRequest } from '../../../shared/notifySpec'
import type { AddressedAlert } from '../room/records'
import { useSoftZozuQuery } from '../session'

const PAGE_SIZE = 50

/** Where the person is looking, and what they want to be told by. */
export interface Watch {
  focused: boolean
  openChannelId?: string
  sounds: boolean
  banners: boolean
}

export interface MessageNotices {
  cue: boolean
  banners: MessageRequest[]
  /** The highest `seq` that has been handled. */
  boundary: number
}

/** Asks for the next page only when the last is handled, so a backlog arrives whole and in order. */
export function useAddressedNotices(watch: () => Watch, onNotices: (notices: MessageNotices) => void): void {
  const [after, setAfter] = useState<number>()
  const alerts = useSoftZozuQuery(api.messages.addressed, after === undefined ? {} : { after, limit: PAGE_SIZE })
  // Ahead of `after`, which a second answer may overtake.
  const boundary = useRef<number>(undefined)

  const handle = useEffectEvent((page: AddressedAlert[]) => {
    const notices = messageNotices(page, watch(), boundary.current)
    boundary.current = notices.boundary
    onNotices(notices)
    setAfter(notices.boundary)
  })
  useEffect(() => {
    if (alerts) handle(alerts.filter((alert) => 'messageId' in alert))
  }, [alerts])
}

/** The first page only sets the boundary: what came before the window opened is no news. */
export function messageNotices(page: AddressedAlert[], watch: Watch, boundary: number | undefined): MessageNotices {
  const loud = page
    .filter(({ seq }) => boundary !== undefined && seq > boundary)
    .filter(({ channelId }) => !(watch.focused && channelId === watch.openChannelId))
    .sort((one, other) => one.seq - other.seq)
  return {
    cue: watch.sounds && loud.length > 0,
    banners: watch.banners ? loud.map(messageBanner) : [],
    boundary: Math.max(boundary ?? 0, ...page.map(({ seq }) => seq)),
  }
}

function messageBanner(alert: AddressedAlert): MessageRequest {
  const { messageId, channelId, channel, reason } = alert
  return {
    kind: 'message',
    id: `message:${messageId}`,
    who: alert.asRun?.label ?? alert.author.name,
    where: channel.label,
    direct: channel.kind === 'direct',
    reason,
    text: alert.preview,
    channelId,
    messageId,
  }
}
