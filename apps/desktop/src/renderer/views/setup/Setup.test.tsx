// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import type { PermissionsState } from '../../../shared/permissionsSpec'
import type { PairSource } from '../../lib/app/pairing'
import { desktopPermissions } from '../../lib/app/permissions'
import { Setup } from './Setup'

afterEach(cleanup)

const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }))
const buttons = () => screen.getAllByRole('button').map((button) => button.textContent)

const PAIRED = { status: 'paired', machineId: 'm' } as const

function atLinkStep(current: PairSource['current'], pair: PairSource['pair'] = async () => {}) {
  const source = { available: true, pair, refresh() {} }
  const setup = (current: PairSource['current']) => (
    <Setup me="Ana Duarte" team="Tidewater" pair={{ ...source, current }} initialStep="pair" onDone={() => {}} />
  )
  const { rerender } = render(setup(current))
  return { nowLinkedAs: (name: string) => rerender(setup({ ...PAIRED, machine: { name, online: true } })) }
}

it('replaces a pairing only after the warning, and says why a try failed', async () => {
  const pair = vi.fn().mockRejectedValueOnce(new Error('Pairing failed.')).mockResolvedValue(undefined)
  const { nowLinkedAs } = atLinkStep({ ...PAIRED, machine: { name: 'Studio', online: true } }, pair)
  await press('Replace pairing…')
  expect(buttons()).toEqual(['Keep pairing', 'Replace pairing', 'Back', 'Skip for now'])
  await press('Replace pairing')
  await press('Link this computer')
  await screen.findByText(/^Couldn't link this computer: pairing failed\. Try again/)
  await press('Try again')
  await expect.poll(() => pair.mock.lastCall).toEqual(["Ana's computer", { replace: true }])
  nowLinkedAs("Ana's computer (studio)")
  await screen.findByText("Ana's computer (studio) is linked and running.")
})

it('takes no link that the team knows nothing of for its own', async () => {
  atLinkStep({ ...PAIRED, machine: null })
  await screen.findByText("This computer's link is for another team or room, or has ended.")
  expect(buttons()).toEqual(['Replace pairing…', 'Back', 'Continue'])
  await press('Continue')
  await screen.findByText('Not linked. Link it any time in Settings, Machines.')
})

it("offers no form for a pairing that it couldn't read", async () => {
  atLinkStep({ status: 'unknown', error: 'No such file.' })
  await screen.findByText(/^Couldn't check link status \(No such file\)\. Retry/)
  expect(buttons()).toEqual(['Retry', 'Back', 'Skip for now'])
})

it('is not ended for good by a press beside it', () => {
  const pair = { available: false, current: undefined, pair: async () => {}, refresh() {} }
  const end = vi.fn()
  render(<Setup me="Ana" team="T" pair={pair} onDone={end} />)
  const box = screen.getByRole('dialog')
  fireEvent.mouseDown(box.parentElement ?? box)
  expect(end).not.toHaveBeenCalled()
  fireEvent.keyDown(box, { key: 'Escape' })
  expect(end).toHaveBeenCalledOnce()
})

it('walks through the permissions on a Mac, and reads them again when the person is back', async () => {
  const statuses = {
    microphone: 'not-determined',
    camera: 'granted',
    screen: 'denied',
    notifications: 'unknown',
  } as const
  let state: PermissionsState = { platform: 'darwin', packaged: true, appName: 'Varlo Roda', statuses }
  function grant(kind: string) {
    state = { ...state, statuses: { ...state.statuses, [kind]: 'granted' } }
    return state
  }
  const permissions = { ...desktopPermissions, read: async () => state, ask: async (kind: string) => grant(kind) }
  const pair = { available: false, current: undefined, pair: async () => {}, refresh() {} }
  render(<Setup me="Ana" team="T" pair={pair} permissions={permissions} initialStep="permissions" onDone={() => {}} />)
  await press('Allow')
  await press('Open Screen Recording in System Settings')
  await screen.findByText(/^Drag Varlo Roda into the list/)
  await press('Send test')
  await screen.findByText('Sent')
  expect(buttons()).toContain('Skip for now')

  grant('screen')
  fireEvent.focus(window)
  await expect.poll(buttons).toEqual(['Send test', 'Back', 'Continue'])
  await press('Continue')
  await press('Continue')
  await screen.findByText('Ready to start')
})
