import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { CameraPicture } from '../../../components/call/CameraPicture'
import { DevicePicker } from '../../../components/call/DevicePicker'
import { MicLevel } from '../../../components/call/MicLevel'
import { SpeakerTest } from '../../../components/call/SpeakerTest'
import { Popover } from '../../../components/Popover'
import { useCall, useCallQualityLimit } from '../../../lib/call/callContext'
import { KIND_LABEL } from '../../../lib/call/devices/deviceKinds'
import { useDeviceToOpen } from '../../../lib/call/devices/savedDevices'
import { useCameraPreview } from '../../../lib/call/devices/useCameraPreview'
import { CAMERA, effectiveCamera } from '../../../lib/call/media/quality'
import { CameraQualityChoice } from './CallQuality'
import { krispLine } from './callWords'
import './controls.css'

export type PanelMode = 'settings' | 'camera'
export type CallPanel = ReturnType<typeof useCallPanel>

/** Each group of controls has one popover, for the devices or for the camera's preview. */
export function useCallPanel() {
  const [mode, setMode] = useState<PanelMode>()
  return {
    mode,
    show: (wanted: PanelMode) => setMode(wanted),
    close: () => setMode(undefined),
    buttonFor: (wanted: PanelMode) => ({
      'aria-haspopup': 'dialog' as const,
      'aria-expanded': mode === wanted,
      onClick: () => setMode(mode === wanted ? undefined : wanted),
    }),
  }
}

export function CallSettings({ panel: { mode, close }, anchor }: { panel: CallPanel; anchor: Element | null }) {
  if (!mode) return null
  // Its own button closes it by its click. Closed by the press already, it would open again.
  const isOwnButton = (target: unknown) =>
    target instanceof Element && anchor?.contains(target.closest('[aria-haspopup="dialog"]'))
  return (
    <Popover
      open
      label={mode === 'camera' ? 'Camera preview' : 'Call settings'}
      className="call-settings"
      anchor={anchor}
      side="top"
      align="center"
      offset={12}
      onOpenChange={(_open, { reason, event }) => {
        const target = event instanceof FocusEvent ? event.relatedTarget : event.target
        if (reason === 'escape-key' || !isOwnButton(target)) close()
      }}
    >
      <ScrollCue key={mode}>{mode === 'camera' ? <CameraPreview onClose={close} /> : <Devices />}</ScrollCue>
    </Popover>
  )
}

function Devices() {
  const { muted, micTrack, krisp } = useCall()
  return (
    <>
      <DeviceField kind="audioinput">
        <MicLevel source={micTrack} />
        <p className="help">{muted ? 'Muted.' : krispLine(krisp)}</p>
      </DeviceField>
      <DeviceField kind="audiooutput">
        <SpeakerTest compact />
      </DeviceField>
      <DeviceField kind="videoinput">
        <CameraQualityChoice />
      </DeviceField>
    </>
  )
}

function CameraPreview({ onClose }: { onClose: () => void }) {
  const { camera, selfCamera, cameraQuality, toggleCamera } = useCall()
  const { width, height } = CAMERA[effectiveCamera(cameraQuality, useCallQualityLimit())]
  const { stream, error, starting } = useCameraPreview({
    deviceId: useDeviceToOpen('videoinput'),
    width,
    height,
    enabled: !camera,
  })

  function toggle() {
    toggleCamera()
    onClose()
  }

  return (
    <>
      <div className="call-field">
        <CameraPicture stream={stream} track={selfCamera} note={starting ? 'Opening camera…' : error} />
        <p className="help">Private preview until you turn the camera on.</p>
      </div>
      <DeviceField kind="videoinput">
        <CameraQualityChoice />
      </DeviceField>
      <footer>
        <Button variant="quiet" onClick={onClose}>
          {camera ? 'Close' : 'Cancel'}
        </Button>
        <Button variant="primary" disabled={!camera && !stream} onClick={toggle}>
          {camera ? 'Turn off camera' : 'Turn on camera'}
        </Button>
      </footer>
    </>
  )
}

function DeviceField({ kind, children }: { kind: MediaDeviceKind; children: ReactNode }) {
  const id = useId()
  return (
    <div className="call-field">
      <label className="label" htmlFor={id}>
        {KIND_LABEL[kind]}
      </label>
      <DevicePicker kind={kind} id={id} />
      {children}
    </div>
  )
}

/** In a low window the panel scrolls, and nothing else would tell. */
function ScrollCue({ children }: { children: ReactNode }) {
  const body = useRef<HTMLDivElement>(null)
  const [hasMore, setHasMore] = useState(false)
  useEffect(() => {
    const box = body.current?.parentElement
    if (!body.current || !box) return
    const life = new AbortController()
    const measure = () => setHasMore(box.scrollHeight - box.clientHeight - box.scrollTop > 1)
    const sizes = new ResizeObserver(measure)
    for (const element of [box, body.current]) sizes.observe(element)
    box.addEventListener('scroll', measure, { signal: life.signal })
    life.signal.addEventListener('abort', () => sizes.disconnect())
    return () => life.abort()
  }, [])
  return (
    <>
      <div className="call-settings-body" ref={body}>
        {children}
      </div>
      <div className="call-settings-cue">{hasMore && <span>Scroll for more</span>}</div>
    </>
  )
}
