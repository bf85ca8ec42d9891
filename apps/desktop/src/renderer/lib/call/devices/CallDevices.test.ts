/*
 * Runs CallDevices against a made-up set of microphones and checks which device it moves the call
 * to, what it tells the person and which choice stays saved. callWith stubs the browser's device
 * list, saves a choice, then opens the first microphone the way a join does. After that a test
 * changes the shared `system` object through `plug`, and the lists and answers that CallDevices
 * asks for next follow from it.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { CallDevices } from './CallDevices'
import { saveDevice, savedDevice } from './savedDevices'

async function callWith(choice: string, plugged: string[]) {
  const [toasts, moves] = [[] as string[], [] as string[]]
  const system = { plugged, defaultGroup: 'built-in', hasLost: false }
  const listed = (deviceId: string, groupId = deviceId) => ({ kind: 'audioinput', deviceId, groupId, label: deviceId })
  // Built anew on each call, so a later change to `system` shows up in the next listing. With
  // nothing plugged in, just the default entry is left, which CallDevices takes for hidden
  // devices.
  const enumerateDevices = async () => [
    listed('default', system.defaultGroup),
    ...system.plugged.map((id) => listed(id)),
  ]
  vi.stubGlobal('navigator', { mediaDevices: { enumerateDevices } })
  onTestFinished(() => void vi.unstubAllGlobals())
  saveDevice('audioinput', choice)
  const devices = new CallDevices({
    isRunning: () => true,
    toast: (text) => toasts.push(text),
    micGroupId: () => 'built-in',
    hasLostDevice: (kind) => kind === 'audioinput' && system.hasLost,
    // The push notes the attempt even when the switch then fails. Its result is the new length, so
    // that first test always holds.
    setInputDevice: async (_kind, id) => moves.push(id) > 0 && id !== 'broken' && system.plugged.length > 0,
    setOutputDevice: async () => true,
  })
  const first = await devices.deviceToOpen('audioinput')
  // Until a device is marked as opened, applyDevices leaves the microphone alone, so no move would
  // be recorded.
  devices.opened('audioinput', first)
  const plug = (changes: Partial<typeof system>) => Object.assign(system, changes) && devices.applyDevices('plugged')
  return { devices, first, toasts, moves, plug }
}

it('the default stands in for a chosen microphone while that is unplugged', async () => {
  const { devices, first, toasts, moves, plug } = await callWith('usb', ['built-in'])
  await devices.deviceToOpen('audioinput')
  await plug({ plugged: ['built-in', 'usb'] })
  await plug({ plugged: ['built-in'] })
  expect([first.id, ...moves, savedDevice('audioinput')]).toEqual(['default', 'usb', 'default', 'usb'])
  expect(toasts).toEqual([
    "Selected microphone isn't connected. Using system default.",
    'Microphone reconnected.',
    'Microphone unplugged. Using system default.',
  ])
})

it('says once that a headset is gone, though its microphone and its speaker go one after the other', async () => {
  const { toasts, plug } = await callWith('usb', ['built-in', 'usb'])
  // Both runs overlap. The changed default group makes the second one switch as well, but it sees
  // the default as already being moved to and stays quiet.
  await Promise.all([plug({ plugged: ['built-in'], defaultGroup: 'other' }), plug({})])
  expect(toasts).toEqual(['Microphone unplugged. Using system default.'])
})

it.each(['default', 'usb'])('the only microphone, chosen as "%s", is heard again once it is back', async (choice) => {
  const { moves, plug } = await callWith(choice, ['usb'])
  await plug({ plugged: [], hasLost: true })
  // With "usb" chosen, the pull-out has already recorded a failed move to the default, which isn't
  // what is tested here.
  moves.length = 0
  await plug({ plugged: ['usb'] })
  expect(moves).toEqual([choice])
})

it('a headset that becomes the default takes over a call on the default, and only then', async () => {
  const { moves, plug } = await callWith('default', ['built-in'])
  await plug({ plugged: ['built-in', 'headset'] })
  expect(moves).toEqual([])
  await plug({ defaultGroup: 'headset' })
  expect(moves).toEqual(['default'])
})

it('a pick that fails is taken back', async () => {
  const { devices, moves } = await callWith('usb', ['usb', 'broken'])
  saveDevice('audioinput', 'broken')
  await devices.applyDevices('chosen')
  expect([moves, savedDevice('audioinput')]).toEqual([['broken'], 'usb'])
})

it('while the platform hides its devices, the chosen one is only preferred', async () => {
  expect((await callWith('usb', [])).first.constraint).toEqual({ deviceId: { ideal: 'usb' } })
})
