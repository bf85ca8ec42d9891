import { api } from '@varlo/backend/api'
import type { Message } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'

export function useToggleReaction({ messageId, reactions }: Message): (emoji: string) => void {
  const react = useAct(api.messages.react)
  const unreact = useAct(api.messages.unreact)
  return (emoji) => {
    const isMine = reactions.some((reaction) => reaction.mine && plain(reaction.emoji) === plain(emoji))
    void (isMine ? unreact : react)({ messageId, emoji })
  }
}

/** The room takes an emoji with and without the selector for colour as the same. */
function plain(emoji: string): string {
  return emoji.replaceAll('\uFE0F', '')
}
