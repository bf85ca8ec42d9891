import { useSyncExternalStore } from 'react'
import { localStore } from '../../preferences/storage'
import { createStore } from '../../react/store'
import { log } from '../../reports/log'
import { DEFAULT_DEVICE, deviceFor } from './deviceKinds'
import { useDevices } from './deviceList'

const keyOf = (kind: MediaDeviceKind) => `varlo.device.${kind}`
const stored = (kind: MediaDeviceKind) => localStore.read(keyOf(kind)) || DEFAULT_DEVICE

// One choice a kind for the whole window. Storage is only its copy.
const choices = createStore({
  audioinput: stored('audioinput'),
  audiooutput: stored('audiooutput'),
  videoinput: stored('videoinput'),
})

export const onSavedDeviceChange = choices.subscribe

export function savedDevice(kind: MediaDeviceKind): string {
  return choices.read()[kind]
}

export function saveDevice(kind: MediaDeviceKind, id: string): void {
  const choice = id || DEFAULT_DEVICE
  if (choice === savedDevice(kind)) return
  if (choice === DEFAULT_DEVICE) localStore.remove(keyOf(kind))
  else localStore.write(keyOf(kind), choice)
  log.info('devices', 'device chosen', { kind, choice: loggedChoice(choice) })
  choices.write({ ...choices.read(), [kind]: choice })
}

export function useSavedDevice(kind: MediaDeviceKind): string {
  return useSyncExternalStore(choices.subscribe, () => savedDevice(kind))
}

/** The chosen device while it is plugged in, else the default. Nothing until that is known. */
export function useDeviceToOpen(kind: MediaDeviceKind): string | undefined {
  const { devices, ready } = useDevices(kind)
  const choice = useSavedDevice(kind)
  return ready ? deviceFor(devices, choice).id : undefined
}

/** A device's id is never logged. */
export function loggedChoice(id: string): string {
  return id === DEFAULT_DEVICE ? 'default' : 'a device'
}
