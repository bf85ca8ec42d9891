import { type KeyboardEvent, useState } from 'react'
import { onFirstClick } from '../../components/doubleClick'
import { Row } from '../../components/Row'
import { Tip } from '../../components/Tip'
import { useListKeys } from '../../components/useListKeys'
import { useCall, useLiveCalls } from '../../lib/call/callContext'
import { useJoinCall } from '../../lib/call/useJoinCall'
import { useStoredFlag } from '../../lib/preferences/storedFlag'
import { log } from '../../lib/reports/log'
import type { ChannelId } from '../../lib/room/records'
import { onDemand } from '../onDemand'
import { FoldRow } from '../sidebar/FoldRow'
import { listedRooms, roomWords, shownRooms, type VoiceRoom } from './voiceRules'
import './voice.css'

const ChannelCallMembers = onDemand(async () => (await import('./people/CallMembers')).ChannelCallMembers)

interface VoiceRoomsProps {
  /** In the sidebar's order. */
  channels: Parameters<typeof listedRooms>[0]
  openChannelId: ChannelId | undefined
  onOpen: (channelId: ChannelId) => void
}

/** Each channel as a voice room. Choosing one joins its call, or starts it. */
export function VoiceRooms({ channels, openChannelId, onOpen }: VoiceRoomsProps) {
  const call = useCall()
  const join = useJoinCall()
  const moveFocus = useListKeys()
  const [showsAll, setShowsAll] = useStoredFlag('varlo.sidebar.allVoice', false)
  const [focusedId, setFocusedId] = useState<ChannelId>()
  const rooms = listedRooms(channels, useLiveCalls() ?? [])
  if (rooms.length === 0) return null
  const shown = showsAll ? rooms : shownRooms(rooms, [call.channelId, openChannelId])
  const find = (id: unknown) => shown.find(({ channelId }) => channelId === id)
  const tabStop = find(focusedId) ?? find(call.channelId) ?? shown[0]

  function choose({ channelId, live }: VoiceRoom) {
    onOpen(channelId)
    if (channelId === call.channelId) return
    log.info('call', 'joining from the voice list', { running: live !== undefined })
    void join(channelId)
  }

  // What a person's menu sends up from its portal isn't meant for the list.
  const isOwn = ({ currentTarget, target }: KeyboardEvent) => target instanceof Node && currentTarget.contains(target)

  return (
    <>
      <div
        className="voice-rooms"
        role="listbox"
        aria-label="Voice"
        onKeyDown={(event) => isOwn(event) && moveFocus(event)}
      >
        {shown.map((room) => {
          const { status, hint, label } = roomWords(room, call)
          return (
            <div key={room.channelId} role="none">
              <Tip label={hint} side="right">
                <Row
                  role="option"
                  icon="volume"
                  aria-selected={room.channelId === call.channelId}
                  current={room.channelId === openChannelId}
                  data-name={room.name}
                  data-live={room.live ? '' : undefined}
                  end={
                    <span className="voice-status" aria-hidden>
                      {status}
                    </span>
                  }
                  tabIndex={room === tabStop ? 0 : -1}
                  // A pressed room has led to its channel. With the focus, it would take the next words for names of rooms.
                  onMouseDown={(event) => event.preventDefault()}
                  onFocus={() => setFocusedId(room.channelId)}
                  onClick={onFirstClick(() => choose(room))}
                >
                  <span aria-hidden>{room.name}</span>
                  <span className="unseen">{label}</span>
                </Row>
              </Tip>
              {/* A listbox holds only options. The names are in the option's label. */}
              <div aria-hidden>{room.live && <ChannelCallMembers call={room.live} />}</div>
            </div>
          )
        })}
      </div>
      {(showsAll || shown.length < rooms.length) && (
        <FoldRow isUnfolded={showsAll} onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? 'Show less' : `All voice rooms (${rooms.length})`}
        </FoldRow>
      )}
    </>
  )
}
