/*
 * Lets the person choose and try their call devices and camera quality, and lets admins cap the
 * call quality for the team. The devices and camera quality are personal, while the cap comes from
 * the team settings and is saved on each pick. That cap also feeds back into the camera section,
 * which names the qualities it rules out. The two device tests give way to the active call: when
 * the call already uses the microphone or camera, they show the call's own track.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { CameraPicture } from '../../components/call/CameraPicture'
import { DevicePicker } from '../../components/call/DevicePicker'
import { MicLevel } from '../../components/call/MicLevel'
import { SpeakerTest } from '../../components/call/SpeakerTest'
import { Field, Fields } from '../../components/Field'
import { PickOne, PickOneItem } from '../../components/PickOne'
import { useCall } from '../../lib/call/callContext'
import { useDeviceToOpen } from '../../lib/call/devices/savedDevices'
import { useCameraPreview } from '../../lib/call/devices/useCameraPreview'
import { CALL_QUALITY_LIMITS, CAMERA_QUALITIES, cameraAllowed, LIMIT_LABEL } from '../../lib/call/media/quality'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { CameraQualityChoice } from '../call/controls/CallQuality'
import { aboveLimit } from '../call/controls/callWords'
import { Setting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'
import './calls.css'

/**
 * Looked up by the current limit, so each limit value needs an entry here.
 */
const LIMIT_HINT = {
  standard: 'Voice: Standard (48 kbps). Screen share: Sharp (1080p, 15 fps). Camera: 720p.',
  high: 'Voice: up to High (96 kbps). Screen share: up to Balanced (1080p, 30 fps) or Smooth (720p, 60 fps).',
  none: 'No limit: Music voice (128 kbps, stereo), Smooth HD (1080p, 60 fps) and Source screen shares, up to 4K at 30 or 60 fps.',
}

export function Calls() {
  const { isAdmin } = useSession()
  const settings = useZozuQuery(api.teams.settings, {})
  const setLimit = useAct(api.teams.setCallQualityLimit, { success: 'Saved.' })
  // While the settings load, the limit counts as 'none', so no camera quality is taken as ruled
  // out. The picker is disabled during that time, so this assumed value can't be mistaken for a
  // basis to change from.
  const limit = settings?.callQualityLimit ?? 'none'
  // Hands over the camera qualities that the limit forbids; with a limit that allows them all, the
  // list is empty.
  const tooHigh = aboveLimit(
    CAMERA_QUALITIES.filter((quality) => !cameraAllowed(quality, limit)),
    limit,
  )
  return (
    <SettingsPage title="Calls">
      <Devices />
      <Setting label="Camera quality" help={tooHigh}>
        <CameraQualityChoice />
        <p className="help">Your camera on this computer, at 30 fps. 1080p sends about twice as much as 720p.</p>
      </Setting>
      <Setting label="Highest call quality allowed" help={!isAdmin && 'Only admins can change this.'}>
        <PickOne
          aria-label="Highest call quality allowed"
          value={limit}
          disabled={!isAdmin || !settings}
          onPick={(picked) => setLimit({ limit: picked })}
        >
          {CALL_QUALITY_LIMITS.map((value) => (
            <PickOneItem key={value} value={value}>
              {LIMIT_LABEL[value]}
            </PickOneItem>
          ))}
        </PickOne>
        <p className="help">{LIMIT_HINT[limit]}</p>
        <p className="help">
          Applies to the whole team to control LiveKit Cloud bandwidth costs. Active shares and cameras above a new
          limit adjust immediately.
        </p>
      </Setting>
    </SettingsPage>
  )
}

/** Looking at it opens no device: each opens only at its button. */
function Devices() {
  return (
    <Setting label="Devices" help="Saved on this computer. Changes apply to active calls immediately.">
      <Fields className="settings-devices">
        <Field label="Microphone">
          <DevicePicker kind="audioinput" />
          <MicrophoneTest />
        </Field>
        <Field label="Speaker">
          <DevicePicker kind="audiooutput" />
          <SpeakerTest />
        </Field>
        <Field label="Camera">
          <DevicePicker kind="videoinput" />
          <CameraTest />
        </Field>
      </Fields>
    </Setting>
  )
}

/**
 * Draws the level from one of two sources: the call's microphone track during a call, or the
 * chosen device id while testing. The call's track has priority, so a running test switches over
 * to it when a call begins.
 */
function MicrophoneTest() {
  const { status, micTrack } = useCall()
  const deviceId = useDeviceToOpen('audioinput')
  // Not reset when a call starts. If a test was on, the button is hidden during the call and the
  // test carries on once the status is back to 'idle'.
  const [isTesting, setTesting] = useState(false)
  // Any status other than 'idle' counts, so a call that is still being set up already takes over
  // the meter.
  const isInCall = status !== 'idle'
  return (
    <>
      {isInCall ? (
        <p className="help">Showing active call microphone.</p>
      ) : (
        <Button icon="mic" data-held={isTesting || undefined} onClick={() => setTesting(!isTesting)}>
          {isTesting ? 'Stop testing' : 'Test microphone'}
        </Button>
      )}
      {(isInCall || isTesting) && <MicLevel source={isInCall ? micTrack : deviceId} label="Your microphone's level" />}
    </>
  )
}

/**
 * Shows the camera picture from a local preview or from the call. Turning the camera on in a call
 * replaces the button with a note, and the picture stays visible even if no preview was asked for.
 */
function CameraTest() {
  const { camera, selfCamera } = useCall()
  const [isPreviewing, setPreviewing] = useState(false)
  // The preview is enabled only while the call's camera is off, so this component doesn't ask for
  // the same camera twice. isPreviewing survives the call, so a preview that was on is asked for
  // again when the call's camera goes off.
  const { stream, error } = useCameraPreview({
    deviceId: useDeviceToOpen('videoinput'),
    width: 1280,
    height: 720,
    enabled: isPreviewing && !camera,
  })
  return (
    <>
      {(isPreviewing || camera) && <CameraPicture stream={stream} track={selfCamera} note={error} />}
      {camera ? (
        <p className="help">Camera is active in call.</p>
      ) : (
        <Button icon="camera" data-held={isPreviewing || undefined} onClick={() => setPreviewing(!isPreviewing)}>
          {isPreviewing ? 'Stop preview' : 'Preview camera'}
        </Button>
      )}
    </>
  )
}
