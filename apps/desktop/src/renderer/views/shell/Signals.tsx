import { api } from '@varlo/backend/api'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MessageRequest, NotifyAnswer } from '../../../shared/notifySpec'
import { desktop } from '../../lib/app/desktop'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { INBOX_ROUTE } from '../../lib/navigation/routes'
import type { Preferences } from '../../lib/preferences/theme'
import { track } from '../../lib/reports/analytics'
import { useAct, useSession, useSoftZozuQuery } from '../../lib/session'
import { useAddressedNotices } from '../../lib/signals/messageSignals'
import { bannerAction, changes, liveKeys, type Snapshot, snapshot } from '../../lib/signals/signals'
import { playCue } from '../../lib/signals/sound'

type SignalsProps = Pick<Preferences, 'sounds' | 'notifications'>

/** Tells a person who looks elsewhere that they are needed. The main process closes a mount's banners with it. */
export function Signals(preferences: SignalsProps) {
  const [session] = useState(() => crypto.randomUUID())
  useEffect(() => () => void desktop.endNotificationSession?.(session), [session])
  useWorkSignals(session, preferences)
  useMessageSignals(session, preferences)
  return null
}

function useWorkSignals(session: string, { notifications }: SignalsProps): void {
  const me = useSession().me.memberId
  const inbox = useSoftZozuQuery(api.inbox.get, {})
  const terminals = useSoftZozuQuery(api.terminals.driven, {})
  const latest = useRef<Snapshot>(undefined)

  useEffect(() => {
    if (!inbox || !terminals) return
    const before = latest.current
    latest.current = snapshot(inbox, terminals, me, Date.now())
    // A page that was loaded before this one may have left banners behind.
    if (!before) desktop.reconcileNotifications?.(session, liveKeys(latest.current))
    const { cues, banners, dismiss } = changes(before, latest.current)
    for (const cue of cues) playCue(cue)
    for (const key of dismiss) desktop.dismissNotification?.(key)
    if (notifications) for (const banner of banners) desktop.notify?.(banner, session)
  }, [inbox, terminals, me, session, notifications])

  useBannerAnswers((answer) => bannerAction(answer, latest.current, session))
}

function useBannerAnswers(decide: (answer: NotifyAnswer) => ReturnType<typeof bannerAction>): void {
  const nav = useNav()
  const answerApproval = useAct(api.inbox.answer)

  const follow = useEffectEvent(async (answer: NotifyAnswer) => {
    const action = decide(answer)
    switch (action.kind) {
      case 'openTerminal':
        return nav.openTerminal(action.terminalId)
      case 'openMessage':
        return nav.go({ name: 'channel', channelId: action.channelId, messageId: action.messageId })
      case 'openRun':
        nav.go(INBOX_ROUTE)
        return nav.openRun(action)
      case 'answer':
        if (await answerApproval({ runId: action.runId, answer: 'allow', promptId: action.promptId })) {
          track('approval_answered', { answer: 'allow', from: 'notification' })
        }
    }
  })
  useEffect(() => desktop.onNotification?.((answer) => follow(answer)), [])
}

function useMessageSignals(session: string, { sounds, notifications }: SignalsProps): void {
  const { route } = usePlace()
  const openChannelId = route.name === 'channel' ? route.channelId : undefined
  const shown = useRef(new Set<MessageRequest>())

  useAddressedNotices(
    () => ({ focused: document.hasFocus(), openChannelId, sounds, banners: notifications }),
    ({ cue, banners }) => {
      if (cue) playCue('message')
      for (const banner of banners) {
        shown.current.add(banner)
        desktop.notify?.(banner, session)
      }
    },
  )

  useEffect(() => {
    for (const banner of shown.current) {
      if (banner.channelId !== openChannelId) continue
      shown.current.delete(banner)
      desktop.dismissNotification?.(banner.id)
    }
  }, [openChannelId])
}
