import { api } from '@varlo/backend/api'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import type { SwitchQuestion } from '../../lib/call/useJoinCall'
import { useSoftZozuQuery } from '../../lib/session'
import { placeName } from './voiceRules'

export function SwitchCallDialog({ question }: { question: SwitchQuestion }) {
  const channels = useSoftZozuQuery(api.channels.conversations, {})
  const [from, to] = [question.from, question.to].map((id) => {
    const channel = channels?.find(({ channelId }) => channelId === id)
    return channel ? placeName(channel) : 'this channel'
  })
  return (
    <ConfirmDialog
      forGood={false}
      cautious
      title={`Switch to ${to}?`}
      cancelLabel={`Stay in ${from}`}
      confirmLabel={`Switch to ${to}`}
      onConfirm={() => question.answer(true)}
      onClose={() => question.answer(false)}
    >
      {`You're in the call in ${from}. Switching leaves it and joins ${to}.`}
    </ConfirmDialog>
  )
}
