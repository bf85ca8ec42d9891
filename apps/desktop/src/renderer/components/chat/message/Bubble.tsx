import { useMemo } from 'react'
import { emojiOnly } from '../../../lib/chat'
import { speakerOf } from '../../../lib/chat/authorship'
import { fullTime } from '../../../lib/chat/messageTimes'
import { useNav } from '../../../lib/navigation/nav'
import type { Message } from '../../../lib/room/records'
import { MessageBody } from '../../MessageBody'
import { useChannelReferences } from '../ChannelMessageRows'
import { lookUpIn } from './row'
import './Bubble.css'

export function Bubble({ message, names, me }: { message: Message; names: Record<string, string>; me: string }) {
  const { body, format, editedAt } = message
  const nav = useNav()
  const references = useChannelReferences()
  // A new channel leaves alone every message that can't be naming it.
  const channels = body.includes('#') ? references : undefined
  const mentions = useMemo(() => {
    const nameOf = lookUpIn(names)
    return { nameOf, runName: nameOf, me, channels }
  }, [names, me, channels])

  if (body.trim() === '') return null
  const isPage = format === 'html'
  return (
    <>
      <div className="bubble" data-page={isPage || undefined} data-emoji={(!isPage && emojiOnly(body)) || undefined}>
        <MessageBody
          format={format}
          body={body}
          title={`Message from ${speakerOf(message)}`}
          mentions={mentions}
          editedAt={editedAt}
          onChannel={(channelId) => nav.go({ name: 'channel', channelId })}
          onRun={(runId) => nav.openRun({ runId })}
        />
      </div>
      {isPage && editedAt && (
        <span className="edited" title={`Edited ${fullTime(editedAt)}`}>
          (edited)
        </span>
      )}
    </>
  )
}
