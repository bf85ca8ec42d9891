/*
 * Lets someone choose a microphone, camera or speaker. The options come from the list of connected
 * devices and the value from the saved choice, and picking an entry only saves it: the new value
 * comes back through `useSavedDevice`.
 */
import { KIND_LABEL, missingDeviceText } from '../../lib/call/devices/deviceKinds'
import { useDevices } from '../../lib/call/devices/deviceList'
import { saveDevice, useSavedDevice } from '../../lib/call/devices/savedDevices'
import { Picker } from '../Picker'
import './devices.css'

interface DevicePickerProps {
  kind: MediaDeviceKind
  /** What the caller's label points at. */
  id?: string
}

/** What is picked here is this computer's choice everywhere, and a running call moves to it. */
export function DevicePicker({ kind, id }: DevicePickerProps) {
  const { devices, labelled, ready } = useDevices(kind)
  const choice = useSavedDevice(kind)
  // Waits for `ready`, since a list that is still loading would make a connected device look
  // missing.
  const isMissing = ready && !devices.some((device) => device.id === choice)
  // The missing device gets an entry under its saved id, so the picker shows "Not connected"
  // instead of "System default".
  const entries = isMissing ? [...devices, { id: choice, label: 'Not connected' }] : devices
  const shown = entries.find((entry) => entry.id === choice)

  return (
    <div className="device-picker" title={shown?.label ?? 'System default'}>
      <Picker
        id={id}
        aria-label={KIND_LABEL[kind]}
        value={shown?.id}
        placeholder="System default"
        options={entries.map((entry) => ({ value: entry.id, label: entry.label }))}
        onChange={(deviceId) => saveDevice(kind, deviceId)}
      />
      {isMissing && <p className="help">{missingDeviceText(kind)}</p>}
      {ready && !labelled && kind !== 'audiooutput' && <p className="help">Device names appear after first use.</p>}
    </div>
  )
}
