export type InputKind = 'audioinput' | 'videoinput'

/** The system's default device; for cameras, which have none, the first. */
export const DEFAULT_DEVICE = 'default'

export const KIND_LABEL = { audioinput: 'Microphone', audiooutput: 'Speaker', videoinput: 'Camera' }

export interface DeviceEntry {
  id: string
  label: string
  /** The same for all entries of one piece of hardware; empty when unknown. */
  groupId: string
}

export function deviceWord(kind: MediaDeviceKind): string {
  return KIND_LABEL[kind].toLowerCase()
}

/** A chosen device that is unplugged stays chosen, and the default stands in for it. */
export function deviceFor(entries: DeviceEntry[], choice: string): { id: string; missing: boolean } {
  const missing = choice !== DEFAULT_DEVICE && !entries.some(({ id }) => id === choice)
  return { id: missing ? DEFAULT_DEVICE : choice, missing }
}

export function deviceConstraint(kind: InputKind, id: string): { deviceId?: ConstrainDOMString } {
  if (id !== DEFAULT_DEVICE) return { deviceId: { exact: id } }
  return kind === 'audioinput' ? { deviceId: DEFAULT_DEVICE } : {}
}

export function missingDeviceText(kind: MediaDeviceKind): string {
  return `Selected ${deviceWord(kind)} isn't connected. Using system default.`
}

export function deviceError(error: unknown, what: 'microphone' | 'camera'): string {
  switch (errorName(error)) {
    case 'NotAllowedError':
      return `Varlo Roda can't use the ${what}. Allow it in System Settings, Privacy & Security, ${what === 'camera' ? 'Camera' : 'Microphone'}.`
    case 'NotFoundError':
    case 'OverconstrainedError':
      return `Selected ${what} isn't connected.`
    case 'NotReadableError':
      return `The ${what} is in use by another app or not responding.`
    default:
      return `Couldn't open ${what}.`
  }
}

export function errorName(error: unknown): string {
  return typeof error === 'object' && error !== null && 'name' in error ? String(error.name) : 'unknown'
}
