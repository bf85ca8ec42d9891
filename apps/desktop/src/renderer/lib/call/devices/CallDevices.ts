import { log } from '../../reports/log'
import {
  DEFAULT_DEVICE,
  type DeviceEntry,
  deviceConstraint,
  deviceFor,
  type InputKind,
  KIND_LABEL,
  missingDeviceText,
} from './deviceKinds'
import { listDevices } from './deviceList'
import { saveDevice, savedDevice } from './savedDevices'

type Why = 'chosen' | 'plugged' | 'connected'

/** What following the devices needs of the call. */
export interface RunningCall {
  /** Not while idle or joining: a join opens its devices fresh. */
  isRunning(): boolean
  toast(text: string, ok?: boolean): void
  micGroupId(): string | undefined
  /** It was pulled out, so that nobody hears or sees them until another opens, or the same one again. */
  hasLostDevice(kind: InputKind): boolean
  setInputDevice(kind: InputKind, id: string): Promise<boolean>
  setOutputDevice(id: string): Promise<boolean>
}

export interface DeviceToOpen {
  id: string
  /** The saved choice that it was worked out for. */
  choice: string
  constraint: { deviceId?: ConstrainDOMString }
}

interface Input {
  entries: DeviceEntry[]
  /** The device in use, once one has opened in this media room. */
  applied?: string
  /** Not tried again until something is plugged in or out. */
  failed?: string
  movingTo?: string
  newestSwitch: number
  toldMissing: Set<string>
}

/** Keeps a call on the devices that the person chose, and on the system's default while one of those is unplugged. */
export class CallDevices {
  private readonly inputs: Record<InputKind, Input> = { audioinput: newInput(), videoinput: newInput() }
  private speaker?: string

  constructor(private readonly call: RunningCall) {}

  /** For a new media room, which starts on the saved speaker. */
  reset(): void {
    for (const input of Object.values(this.inputs)) input.applied = undefined
    this.speaker = savedDevice('audiooutput')
  }

  async deviceToOpen(kind: InputKind): Promise<DeviceToOpen> {
    const input = this.inputs[kind]
    const choice = savedDevice(kind)
    if (choice !== DEFAULT_DEVICE) {
      input.entries = (await listDevices(kind).catch(() => undefined))?.devices ?? input.entries
      // The platform hides the ids until the app may use a device. To insist on one that is gone would fail the join.
      if (input.entries.length <= 1) return { id: choice, choice, constraint: { deviceId: { ideal: choice } } }
    }
    const { id, missing } = deviceFor(input.entries, choice)
    if (missing && !input.toldMissing.has(choice)) {
      input.toldMissing.add(choice)
      log.info('devices', "the chosen device isn't connected; opening the default", { kind })
      this.call.toast(missingDeviceText(kind))
    }
    return { id, choice, constraint: deviceConstraint(kind, id) }
  }

  opened(kind: InputKind, { id, choice }: DeviceToOpen): void {
    const isFirst = this.inputs[kind].applied === undefined
    this.inputs[kind].applied = id
    if (!isFirst || savedDevice(kind) === choice) return
    log.info('devices', 'picked while it opened; moving to it', { kind })
    void this.applyDevices('chosen')
  }

  /** Never fails. Several may run at once: device events come in bursts. */
  async applyDevices(why: Why): Promise<void> {
    const kinds = ['audioinput', 'videoinput', 'audiooutput'] as const
    const [mics, cameras, speakers] = await Promise.all(
      kinds.map(async (kind) => (await listDevices(kind)).devices),
    ).catch(() => [])
    if (!mics || !cameras || !speakers) return
    this.inputs.audioinput.entries = mics
    this.inputs.videoinput.entries = cameras
    if (why === 'plugged') {
      log.info('devices', 'devices changed', {
        mics: mics.length - 1,
        cameras: cameras.length - 1,
        speakers: speakers.length - 1,
      })
    }
    if (!this.call.isRunning()) return
    await this.follow('audioinput', why)
    await this.follow('videoinput', why)
    const { id } = deviceFor(speakers, savedDevice('audiooutput'))
    if (id !== this.speaker && (await this.call.setOutputDevice(id))) this.speaker = id
  }

  private async follow(kind: InputKind, why: Why): Promise<void> {
    const input = this.inputs[kind]
    const before = input.applied
    const latest = input.movingTo ?? before
    const choice = savedDevice(kind)
    const { id, missing } = deviceFor(input.entries, choice)
    const hasDefaultMoved = kind === 'audioinput' && why === 'plugged' && id === DEFAULT_DEVICE && this.defaultMoved()
    const isBack = why === 'plugged' && input.entries.length > 1 && this.call.hasLostDevice(kind)
    if (!before || (id === latest && !hasDefaultMoved && !isBack)) return
    if (why !== 'plugged' && id === input.failed) return

    if (missing && latest !== id) this.call.toast(`${KIND_LABEL[kind]} unplugged. Using system default.`)
    else if (why === 'plugged' && latest === DEFAULT_DEVICE && id !== DEFAULT_DEVICE) {
      this.call.toast(`${KIND_LABEL[kind]} reconnected.`, true)
    }
    log.info('devices', 'moving the call to a device', { kind, why, default: id === DEFAULT_DEVICE, missing })
    const target = kind === 'videoinput' && id === DEFAULT_DEVICE ? (input.entries[1]?.id ?? id) : id
    const thisSwitch = ++input.newestSwitch
    input.movingTo = id
    const hasMoved = await this.call.setInputDevice(kind, target)
    Object.assign(input, hasMoved ? { applied: id, failed: undefined } : { failed: id })
    if (thisSwitch !== input.newestSwitch) return
    input.movingTo = undefined
    // Every picker then shows the device that the call is still on.
    if (!hasMoved && why === 'chosen' && choice === id && savedDevice(kind) === choice)
      saveDevice(kind, input.applied ?? before)
    this.reconcileDevice(kind)
  }

  private reconcileDevice(kind: InputKind): void {
    const { entries, applied, failed } = this.inputs[kind]
    const { id } = deviceFor(entries, savedDevice(kind))
    if (!this.call.isRunning() || id === applied || id === failed) return
    log.info('devices', 'the choice changed during a switch; following it', { kind })
    void this.applyDevices('chosen')
  }

  /** So a headset that becomes the system's default takes over a call on "default". */
  private defaultMoved(): boolean {
    const [inUse, systemDefault] = [this.call.micGroupId(), this.inputs.audioinput.entries[0]?.groupId]
    return Boolean(inUse && systemDefault && inUse !== systemDefault)
  }
}

function newInput(): Input {
  return { entries: [], newestSwitch: 0, toldMissing: new Set() }
}
