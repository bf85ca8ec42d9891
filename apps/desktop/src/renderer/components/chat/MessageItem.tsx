import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { runMentionables } from '@varlo/backend/lib/mentionables'
import { mentionTokens } from '@varlo/backend/lib/mentionTokens'
import { memo, useMemo } from 'react'
import type { Mentionable } from '../../lib/chat'
import { useSteadyHandler, useSteadyValue } from '../../lib/react/useSteady'
import type { Message } from '../../lib/room/records'
import { useSession, useSoftZozuQueries } from '../../lib/session'
import { WithChannelReferences } from './ChannelMessageRows'
import { MessageRow } from './message/MessageRow'
import type { RowHandlers, RowLook } from './message/row'
import { dropEdit, openEditor, useIsBeingEdited } from './unsentEdits'
import { useFormerMembers } from './useMemberNames'

export interface MessageItemProps extends RowLook, RowHandlers {
  message: Message
  /** Who can be mentioned in this place. */
  members: readonly Mentionable[]
  /** Whether "@everyone" may be written in this place. */
  everyone?: boolean
  /** The reader's read point in the channel. */
  readSeq?: number
  /** The edit is on its way, or its editor closes: whoever wrote there writes on in the message box. */
  onEdited?: () => void
}

/**
 * One message. A channel shows thousands, and each answer of the room makes them all new objects. So this boils its
 * properties down to what the row shows, and the row is drawn again only when that differs.
 */
export const MessageItem = memo(function MessageItem(props: MessageItemProps) {
  const { message: given, members, everyone, readSeq, onEdited, ...rest } = props
  const { onReply, onJump, onMarkUnread, onOpenThread, ...look } = rest
  const message = useSteadyValue(given)
  const { me, isAdmin, members: team } = useSession()
  const { messageId, channelId } = given
  // A thread's first message stands in the channel, too.
  const place = look.inReplies || look.inPins ? `beside ${messageId}` : channelId
  const isEditing = useIsBeingEdited(me.memberId, messageId, place)
  const runs = useSteadyValue(
    runMentionables(useSoftZozuQueries(api.runs.live, runsToLookUp(message)).flatMap((live) => live ?? [])),
  )
  const former = useFormerMembers(`${message.body} ${message.threadOf?.excerpt ?? ''}`)
  const names = useMemo(() => namesIn(message, [members, runs, team, former]), [message, members, runs, team, former])

  function changeEditing(isOpen: boolean) {
    if (isOpen) return openEditor(me.memberId, messageId, place)
    dropEdit(me.memberId, messageId)
    onEdited?.()
  }

  return (
    <WithChannelReferences>
      <MessageRow
        {...useSteadyValue(look)}
        message={message}
        reader={useSteadyValue({ memberId: me.memberId, isAdmin })}
        names={useSteadyValue(names)}
        runTask={message.asRun && runs.find(({ memberId }) => memberId === message.asRun?.runId)?.task}
        hasRepliesPastRead={readSeq !== undefined && (message.lastReplySeq ?? 0) > readSeq}
        editedAmong={isEditing ? { members, everyone } : undefined}
        onEditingChange={useSteadyHandler(changeEditing)}
        onEdited={useSteadyHandler(onEdited)}
        onReply={useSteadyHandler(onReply)}
        onJump={useSteadyHandler(onJump)}
        onMarkUnread={useSteadyHandler(onMarkUnread)}
        onOpenThread={useSteadyHandler(onOpenThread)}
      />
    </WithChannelReferences>
  )
})

/** The run that wrote it, for its task, and those that its thread's first message names. */
function runsToLookUp({ asRun, threadOf }: Message): { runId: Id<'runs'> }[] {
  const named = mentionTokens(threadOf?.excerpt ?? '').flatMap(({ id, run }) => (run ? [id as Id<'runs'>] : []))
  return [...(asRun ? [asRun.runId] : []), ...named].map((runId) => ({ runId }))
}

/** Only of those whom this message names, so that other members may come and go. */
function namesIn(message: Message, lists: (readonly { memberId: string; name: string }[])[]): Record<string, string> {
  const names = Object.fromEntries(message.addressedRuns.map(({ runId, label }) => [runId, label]))
  const ids = new Set(mentionTokens(`${message.body} ${message.threadOf?.excerpt ?? ''}`).map(({ id }) => id))
  if (ids.size === 0) return names
  for (const { memberId, name } of lists.flat()) if (ids.has(memberId)) names[memberId] ??= name
  return names
}
