import { useEffect, useState } from 'react'
import { fakeMedia } from '../../app/desktop'
import { DEFAULT_DEVICE, type DeviceEntry, KIND_LABEL } from './deviceKinds'

export interface DeviceList {
  /** The default entry first, then the real devices. */
  devices: DeviceEntry[]
  /** The platform names no device until the app has once been allowed to use one. */
  labelled: boolean
}

const SYSTEM_DEFAULT = 'System default'

const SAMPLE: Record<MediaDeviceKind, DeviceEntry[]> = {
  audioinput: [
    { id: 'sample-mic-1', label: 'Built-in microphone (sample)', groupId: 'g1' },
    { id: 'sample-mic-2', label: 'USB microphone (sample)', groupId: 'g2' },
  ],
  audiooutput: [
    { id: 'sample-out-1', label: 'Built-in speakers (sample)', groupId: 'g1' },
    { id: 'sample-out-2', label: 'Headphones (sample)', groupId: 'g3' },
  ],
  videoinput: [
    { id: 'sample-cam-1', label: 'Built-in camera (sample)', groupId: 'g1' },
    { id: 'sample-cam-2', label: 'USB camera (sample)', groupId: 'g4' },
  ],
}

export async function listDevices(kind: MediaDeviceKind): Promise<DeviceList> {
  if (fakeMedia) {
    return { devices: [{ id: DEFAULT_DEVICE, label: SYSTEM_DEFAULT, groupId: '' }, ...SAMPLE[kind]], labelled: true }
  }
  const all = (await navigator.mediaDevices?.enumerateDevices()) ?? []
  // Windows lists one of the devices a second time, for calls.
  const ofKind = all.filter((device) => device.kind === kind && device.deviceId !== 'communications')
  const real = ofKind
    .filter(({ deviceId }) => deviceId && deviceId !== DEFAULT_DEVICE)
    .map(({ deviceId: id, label, groupId }, index) => ({
      id,
      groupId,
      label: label || `${KIND_LABEL[kind]} ${index + 1}`,
    }))
  const systemDefault = ofKind.find(({ deviceId }) => deviceId === DEFAULT_DEVICE)
  return { devices: [defaultEntry(kind, systemDefault), ...real], labelled: ofKind.some(({ label }) => label) }
}

export function onDevicesChange(listener: () => void): () => void {
  navigator.mediaDevices?.addEventListener('devicechange', listener)
  return () => navigator.mediaDevices?.removeEventListener('devicechange', listener)
}

// A picker that starts without its devices grows once they are there, and pushes the page about.
const known = new Map<MediaDeviceKind, DeviceList>()

/** For a page whose pickers come later. */
export function learnDevices(): void {
  for (const kind of ['audioinput', 'audiooutput', 'videoinput'] as const) void readDevices(kind)
}

async function readDevices(kind: MediaDeviceKind): Promise<DeviceList | undefined> {
  const list = await listDevices(kind).catch(() => known.get(kind))
  if (list) known.set(kind, list)
  return list
}

/** `refresh` is for after a device was first allowed, which brings their names. */
export function useDevices(kind: MediaDeviceKind): DeviceList & { ready: boolean; refresh(): void } {
  const [list, setList] = useState(() => ({
    ...(known.get(kind) ?? { devices: [defaultEntry(kind)], labelled: false }),
    ready: known.has(kind),
  }))
  const [refreshes, setRefreshes] = useState(0)
  useEffect(() => {
    let newest = 0
    async function read() {
      const attempt = ++newest
      const found = await readDevices(kind)
      if (attempt === newest) setList((before) => ({ ...before, ...found, ready: true }))
    }
    void read()
    return onDevicesChange(read)
  }, [kind, refreshes])
  return { ...list, refresh: () => setRefreshes((count) => count + 1) }
}

function defaultEntry(kind: MediaDeviceKind, { label = '', groupId = '' }: Partial<MediaDeviceInfo> = {}): DeviceEntry {
  const named = label ? `${SYSTEM_DEFAULT} (${label.replace(/^Default - /, '')})` : SYSTEM_DEFAULT
  return { id: DEFAULT_DEVICE, label: kind === 'videoinput' ? 'First camera' : named, groupId }
}
