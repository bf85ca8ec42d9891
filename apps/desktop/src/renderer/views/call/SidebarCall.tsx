import { useSyncExternalStore } from 'react'
import { useCall } from '../../lib/call/callContext'
import { useHasStageBar } from '../../lib/call/layout/stageBars'
import { switchQuestions } from '../../lib/call/useJoinCall'
import type { ChannelId } from '../../lib/room/records'
import { onDemand } from '../onDemand'
import { SwitchCallDialog } from './SwitchCall'

const CallDock = onDemand(async () => (await import('./CallDock')).CallDock)

/**
 * What the sidebar's foot shows of a call. Its script loads with the first one, but not the question's: that comes together
 * with its channel, so that the answer leads to the message box there.
 */
export function SidebarCall({ onOpenChannel }: { onOpenChannel: (channelId: ChannelId) => void }) {
  const { channelId } = useCall()
  const hasStageBar = useHasStageBar()
  const [question] = useSyncExternalStore(switchQuestions.subscribe, switchQuestions.read)
  return (
    <>
      {channelId && !hasStageBar && <CallDock channelId={channelId} onOpenChannel={onOpenChannel} />}
      {question && <SwitchCallDialog question={question} />}
    </>
  )
}
