/*
 * The setup step for choosing the microphone, speaker and camera for calls, with a way to try
 * each. The pickers take no callbacks from here: the step reads the device to use through
 * `useDeviceToOpen` and hands it to the level meter and the preview. Its own state is just whether
 * the microphone test and the preview are running, and the two are independent.
 */
import { type ReactNode, useId, useState } from 'react'
import { Button } from '../../components/Button'
import { CameraPicture } from '../../components/call/CameraPicture'
import { DevicePicker } from '../../components/call/DevicePicker'
import { MicLevel } from '../../components/call/MicLevel'
import { SpeakerTest } from '../../components/call/SpeakerTest'
import { KIND_LABEL } from '../../lib/call/devices/deviceKinds'
import { useDeviceToOpen } from '../../lib/call/devices/savedDevices'
import { useCameraPreview } from '../../lib/call/devices/useCameraPreview'
import { StepHead } from './StepHead'

/** No device opens unasked: on macOS that would bring up the system's question. */
export function DevicesStep() {
  // The level meter is mounted only while this is true; before that a hint stands in its place.
  const [isTesting, setTesting] = useState(false)
  const [isPreviewing, setPreviewing] = useState(false)
  const microphone = useDeviceToOpen('audioinput')
  // The hook runs on each render, as hooks must, so `enabled` is what holds the camera back until
  // Preview is clicked.
  const camera = useCameraPreview({
    deviceId: useDeviceToOpen('videoinput'),
    width: 640,
    height: 360,
    enabled: isPreviewing,
  })
  return (
    <>
      <StepHead title="How should I hear and see you?">
        Pick what calls use on this computer. You can change it in any call, or in Settings, Calls.
      </StepHead>
      <Device
        kind="audioinput"
        test={<Button onClick={() => setTesting(!isTesting)}>{isTesting ? 'Stop test' : 'Test'}</Button>}
      >
        {isTesting ? (
          <MicLevel source={microphone} label="Your microphone's level" />
        ) : (
          <p className="help">Click Test, then speak: the bar moves with your voice.</p>
        )}
      </Device>
      <Device kind="audiooutput" test={<SpeakerTest />} />
      <Device
        kind="videoinput"
        test={<Button onClick={() => setPreviewing(!isPreviewing)}>{isPreviewing ? 'Stop preview' : 'Preview'}</Button>}
      >
        {isPreviewing && (
          <CameraPicture stream={camera.stream} note={camera.starting ? 'Starting camera…' : camera.error} />
        )}
      </Device>
    </>
  )
}

/**
 * The id ties the label to its picker, and `useId` keeps it distinct among the three on the page.
 * `children` go below the controls; the speaker has none, as its test is all in the button's
 * place.
 */
function Device({ kind, test, children }: { kind: MediaDeviceKind; test: ReactNode; children?: ReactNode }) {
  const id = useId()
  return (
    <div className="setup-device">
      <label className="label" htmlFor={id}>
        {KIND_LABEL[kind]}
      </label>
      <div>
        <DevicePicker kind={kind} id={id} />
        {test}
      </div>
      {children}
    </div>
  )
}
