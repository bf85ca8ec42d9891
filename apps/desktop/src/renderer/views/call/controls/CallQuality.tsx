import { Menu as Base } from '@base-ui/react/menu'
import { api } from '@varlo/backend/api'
import { Choice } from '../../../components/Choice'
import { Icon } from '../../../components/Icon'
import { MenuGroup, MenuSeparator } from '../../../components/Menu'
import { useCall, useCallQualityLimit } from '../../../lib/call/callContext'
import {
  CALL_QUALITIES,
  CAMERA_QUALITIES,
  cameraAllowed,
  effectiveCamera,
  VOICE,
  type VoiceQuality,
  voiceAllowed,
} from '../../../lib/call/media/quality'
import type { Conversation } from '../../../lib/room/records'
import { useAct, useSession } from '../../../lib/session'
import { aboveLimit, voiceWhere } from './callWords'
import './controls.css'

const VOICE_NOTE = {
  standard: 'For talking, with noise suppression.',
  high: 'Clearer voices, at twice the bitrate.',
  music: 'Stereo, with noise suppression and auto gain off.',
}

/** For inside a menu. The quality belongs to the channel. */
export function VoiceQualityChoices({ channel, onChosen }: { channel: Conversation; onChosen: () => void }) {
  const { channelId, kind, callQuality, callQualityChosen } = channel
  const limit = useCallQualityLimit()
  const mayChange = useSession().isAdmin || kind !== 'channel'
  const setQuality = useAct(api.channels.setCallQuality)
  const tooHigh = CALL_QUALITIES.filter((quality) => !voiceAllowed(quality, limit))

  // Also for the ticked one: while the limit holds the channel below its setting, that sets it lower for good.
  async function choose(quality: VoiceQuality) {
    if (quality === callQualityChosen || (await setQuality({ channelId, quality }))) onChosen()
  }

  return (
    <>
      <MenuGroup label={`Voice quality in ${voiceWhere(channel)}`}>
        <Base.RadioGroup value={callQuality} disabled={!mayChange}>
          {CALL_QUALITIES.map((quality) => (
            <Base.RadioItem
              key={quality}
              className="menu-item call-quality"
              value={quality}
              disabled={!mayChange || tooHigh.includes(quality)}
              onClick={() => void choose(quality)}
            >
              <Icon name="tick" />
              <span className="grow">
                {VOICE[quality].label}
                <span className="help">{VOICE_NOTE[quality]}</span>
              </span>
              <span className="small hush">{`${VOICE[quality].kbps} kbps, ${VOICE[quality].stereo ? 'stereo' : 'mono'}`}</span>
            </Base.RadioItem>
          ))}
        </Base.RadioGroup>
      </MenuGroup>
      <MenuSeparator />
      <div className="call-menu-note">
        <p>{mayChange ? 'Applies to everyone in the call.' : 'Only admins can change this in a team channel.'}</p>
        {callQualityChosen !== callQuality && (
          <p>{`Set to ${VOICE[callQualityChosen].label}, but your team's limit keeps calls at ${VOICE[callQuality].label}.`}</p>
        )}
        {mayChange && (
          <p>
            {aboveLimit(
              tooHigh.map((quality) => VOICE[quality].label),
              limit,
            )}
          </p>
        )}
      </div>
    </>
  )
}

export function CameraQualityChoice() {
  const { cameraQuality, setCameraQuality } = useCall()
  const limit = useCallQualityLimit()
  return (
    <Choice
      aria-label="Camera quality"
      value={effectiveCamera(cameraQuality, limit)}
      options={CAMERA_QUALITIES.map((value) => ({ value, label: value, disabled: !cameraAllowed(value, limit) }))}
      onChange={(quality) => void setCameraQuality(quality)}
    />
  )
}
