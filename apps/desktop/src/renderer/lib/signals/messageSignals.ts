import { api } from '@varlo/backend/api'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MessageRequest } from '../../../shared/notifySpec'
import type { AddressedAlert, ChannelId, Reading } from '../room/records'
import { useSoftZozuQuery } from '../session'

const PAGE_SIZE = 50
// Who was away for longer finds the rest in the conversations.
const MAX_BANNERS = 10

/** Where the person is looking, what they have read, and what they want to be told by. */
export interface Watch {
  isHere: boolean
  openChannelId?: string
  readings?: ReadonlyMap<ChannelId, Reading>
  sounds: boolean
  banners: boolean
}

export interface MessageNotices {
  cue: boolean
  banners: MessageRequest[]
  /** The highest `seq` that has been handled. */
  boundary: number
}

/** Asks for the next page only when the last is handled. What came while the computer slept is told of all at once. */
export function useAddressedNotices(watch: () => Watch, onNotices: (notices: MessageNotices) => void): void {
  const [after, setAfter] = useState<number>()
  const alerts = useSoftZozuQuery(api.messages.addressed, after === undefined ? {} : { after, limit: PAGE_SIZE })
  // Ahead of `after`, which a second answer may overtake.
  const boundary = useRef<number>(undefined)
  const backlog = useRef(new Map<number, AddressedAlert>())

  const handle = useEffectEvent((page: AddressedAlert[]) => {
    for (const alert of page) backlog.current.set(alert.seq, alert)
    const notices = messageNotices([...backlog.current.values()], watch(), boundary.current)
    setAfter(notices.boundary)
    if (boundary.current !== undefined && page.length === PAGE_SIZE) return
    backlog.current.clear()
    boundary.current = notices.boundary
    onNotices(notices)
  })
  useEffect(() => {
    if (alerts) handle(alerts.filter((alert) => 'messageId' in alert))
  }, [alerts])
}

/** The first page only sets the boundary: what came before the window opened is no news. */
export function messageNotices(page: AddressedAlert[], watch: Watch, boundary: number | undefined): MessageNotices {
  const news = page
    .filter(({ seq }) => boundary !== undefined && seq > boundary)
    .filter(({ channelId }) => !(watch.isHere && channelId === watch.openChannelId))
    .sort((one, other) => one.seq - other.seq)
  const loud = withoutRead(news, watch.readings).slice(-MAX_BANNERS)
  return {
    cue: watch.sounds && loud.length > 0,
    banners: watch.banners ? loud.map(messageBanner) : [],
    boundary: Math.max(boundary ?? 0, ...page.map(({ seq }) => seq)),
  }
}

/** Of what a conversation counts as unread, its newest messages are it. */
function withoutRead(oldestFirst: AddressedAlert[], readings: Watch['readings']): AddressedAlert[] {
  const counted = new Map<string, number>()
  return oldestFirst
    .toReversed()
    .filter(({ channelId, reason, at }) => {
      const reading = readings?.get(channelId)
      // An older message that names the person only since an edit is news too, and isn't counted.
      if (!reading || at > reading.lastAt) return true
      const isMention = reason !== 'direct' && reason !== 'all'
      const key = `${channelId} ${isMention}`
      const count = (counted.get(key) ?? 0) + 1
      counted.set(key, count)
      return count <= (isMention ? reading.mentions : reading.unread)
    })
    .reverse()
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
