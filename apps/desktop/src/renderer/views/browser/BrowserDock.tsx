/*
 * Gathers what the shared browser panel of one channel needs and hands it over as one data object
 * and one actions object. Queries bring the settings, the channel's browser, its suggestions,
 * wheel requests and saved logins. The connection hook supplies what the stage needs to connect,
 * and what the frame reports goes back to that hook through onEvent. The stage is built here as a
 * ready element, so the panel places it without knowing about tickets. The actions bind the
 * current channel and browser ids to the backend calls.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { hasFrames } from '../../lib/app/frames'
import { track } from '../../lib/reports/analytics'
import type { ChannelId } from '../../lib/room/records'
import { useAct, useActOnce, useSession, useZozuQuery } from '../../lib/session'
import { BrowserFrame, StageNote } from './BrowserFrame'
import { BrowserPanel, type PanelFrameProps } from './BrowserPanel'
import type { BrowserPanelActions } from './panelData'
import { useBrowserConnection } from './useBrowserConnection'
import { playbackLevel, useBrowserVolume } from './useBrowserVolume'

/**
 * Used until the settings query answers. configured is true here so that the setup instructions
 * don't flash up on a team that has its key.
 */
const WHILE_LOADING = {
  configured: true,
  envVar: 'HYPERBEAM_API_KEY',
  idleMinutes: 10,
  mostOpenAccess: 'open',
} as const

export function BrowserDock({
  channelId,
  channelName,
  ...frame
}: PanelFrameProps & { channelId: ChannelId; channelName: string }) {
  const { me, isAdmin, members } = useSession()
  const settings = useZozuQuery(api.browsers.settings, {})
  const list = useZozuQuery(api.browsers.list, { channelId })
  const browser = list?.[0]
  const browserId = browser?.browserId
  // Remembers the last browser seen in the list, so its ending can still be looked up once the
  // list no longer has it.
  const [lastId, setLastId] = useState(browserId)
  // Setting state during render makes React render again at once, before the children. The
  // comparison is needed to stop that from looping. An absent browser leaves lastId as it was.
  if (browserId && browserId !== lastId) setLastId(browserId)
  // Runs only when a browser was seen earlier and the list has none now. A null answer becomes
  // undefined, so the panel has one empty value to handle.
  const ended = useZozuQuery(api.browsers.get, lastId && !browser ? { browserId: lastId } : 'skip') ?? undefined
  const suggestions = useZozuQuery(api.browsers.suggestions, browserId ? { browserId } : 'skip') ?? []
  const wheelRequests = useZozuQuery(api.browsers.wheelRequests, browserId ? { browserId } : 'skip') ?? []
  const savedLogins = useZozuQuery(api.savedLogins.list, { channelId }) ?? []
  const [volume, setVolume] = useBrowserVolume()
  // A browser that is still starting, or an app without frames, passes undefined to the connection
  // hook below.
  const isJoinable = browser?.status === 'live' && hasFrames()
  const { connect, connection, reconnect, onEvent } = useBrowserConnection(isJoinable ? browserId : undefined)
  const actions = useRoomActions(channelId, browserId)

  const stage = connect ? (
    <BrowserFrame
      connect={connect}
      volume={playbackLevel(volume)}
      title={`Shared browser in #${channelName}`}
      onEvent={onEvent}
    />
  ) : (
    <StageNote>{hasFrames() ? 'Connecting…' : 'The shared browser needs the desktop app.'}</StageNote>
  )
  // The browser field has three states: undefined while settings or list are still loading, null
  // when the channel has none, otherwise the first row. For example, loaded settings with an empty
  // list give null, which leads to the start form, while a list still loading gives an empty body.
  return (
    <BrowserPanel
      {...frame}
      data={{
        ...(settings ?? WHILE_LOADING),
        ...{ channelName, ended, suggestions, wheelRequests, savedLogins, stage, connection, volume, isAdmin, members },
        browser: settings && list && (browser ?? null),
        me: me.memberId,
      }}
      actions={{ ...actions, reconnect, setVolume }}
    />
  )
}

/**
 * Actions on the browser itself do nothing while there is no browserId. Suggestions, wheel
 * requests and saved logins are addressed by their own ids, so those calls go out without one.
 */
function useRoomActions(channelId: ChannelId, browserId: Id<'browsers'> | undefined) {
  const [start] = useActOnce(api.browsers.start)
  const end = useAct(api.browsers.end, { success: 'Browser ended' })
  const openUrl = useAct(api.browsers.openUrl)
  const suggestUrl = useAct(api.browsers.suggestUrl, { success: 'URL suggested' })
  const openSuggestion = useAct(api.browsers.openSuggestion)
  const dismissSuggestion = useAct(api.browsers.dismissSuggestion)
  const setAccess = useAct(api.browsers.setAccess)
  const takeWheel = useAct(api.browsers.takeWheel, { success: 'You have control' })
  const requestWheel = useAct(api.browsers.requestWheel, { success: 'Asked for control' })
  const passWheel = useAct(api.browsers.passWheel, { success: 'Handed off' })
  const answerWheelRequest = useAct(api.browsers.answerWheelRequest)
  const setKeep = useAct(api.savedLogins.setKeep, { success: 'Saved logins updated' })
  const rename = useAct(api.savedLogins.rename, { success: 'Saved logins renamed' })
  const forget = useAct(api.savedLogins.forget, { success: 'Saved logins forgotten' })

  return {
    async start(args) {
      // Counted only when start resolves to something truthy, so an attempt that yields nothing
      // isn't reported as a started browser.
      if (await start({ channelId, ...args })) track('shared_browser_started')
    },
    end: () => browserId && end({ browserId }),
    openUrl: (url) => browserId && openUrl({ browserId, url }),
    suggestUrl: (url) => browserId && suggestUrl({ browserId, url }),
    openSuggestion: (suggestionId) => openSuggestion({ suggestionId }),
    dismissSuggestion: (suggestionId) => dismissSuggestion({ suggestionId }),
    setAccess: (access) => browserId && setAccess({ browserId, access }),
    takeWheel: () => browserId && takeWheel({ browserId }),
    requestWheel: () => browserId && requestWheel({ browserId }),
    passWheel: (to) => browserId && passWheel({ browserId, to }),
    answerWheelRequest: (requestId, grant) => answerWheelRequest({ requestId, grant }),
    setKeep: (savedLoginId, keep) => setKeep({ savedLoginId, keep }),
    rename: (savedLoginId, name) => rename({ savedLoginId, name }),
    forget: (savedLoginId) => forget({ savedLoginId }),
  } satisfies Omit<BrowserPanelActions, 'reconnect' | 'setVolume'>
}
