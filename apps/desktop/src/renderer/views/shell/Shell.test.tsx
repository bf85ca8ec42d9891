// @vitest-environment jsdom
import { act, fireEvent, render, renderHook, screen, within } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { type Nav, useCovered, useNav } from '../../lib/navigation/nav'
import { usePreferences } from '../../lib/preferences/theme'
import { useZozuQuery } from '../../lib/session'
import { type SignIn, SignInContext } from '../../lib/signIn/signIn'
import { InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { DIALOGS, DRAWERS, VIEWS } from '../screens'
import { Shell } from './Shell'

const GONE_TASK = 'gone' as Id<'tasks'>
const room = withTeam()

function Inbox() {
  const nav = useNav()
  const [draft, setDraft] = useState('')
  return (
    <>
      <input
        aria-label="Draft"
        value={draft}
        disabled={useCovered()}
        onChange={(event) => setDraft(event.target.value)}
      />
      <button type="button" onClick={() => nav.openTask(GONE_TASK)}>
        Open the task
      </button>
    </>
  )
}

function Refused() {
  useZozuQuery(api.tasks.get, { taskId: GONE_TASK })
  return null
}

const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }, PATIENCE))

beforeEach(() => {
  Object.assign(VIEWS, { inbox: Inbox, search: Refused })
  DRAWERS.task = Refused
  DIALOGS.newTask = Refused
  Element.prototype.scrollIntoView = () => {}
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const prefs = renderHook(usePreferences).result.current
  render(
    <SignInContext value={{ AccountButton: () => null } as unknown as SignIn}>
      <Shell prefs={prefs} teams={[room.team]} onPick={() => {}} onSwitch={() => {}} />
    </SignInContext>,
    { wrapper: InTeam },
  )
})

it.each([
  ['view', 'Search messages', 'main', 'Go to Inbox'],
  ['drawer', 'Open the task', 'dialog', 'Go to Inbox'],
  ['dialog', 'New task', 'dialog', 'Close'],
])('keeps a refused query to its %s', async (_what, opener, place, wayOut) => {
  await press(opener)
  await screen.findByText(/This view couldn't load/, {}, PATIENCE)
  fireEvent.click(within(screen.getByRole(place)).getByRole('button', { name: wayOut }))
  expect(screen.queryByText(/This view couldn't load/)).toBeNull()
  expect(screen.getByRole('button', { name: 'Inbox', current: 'page' })).toBeDefined()
})

it('keeps the view alive under Settings, and tells it that it is covered', async () => {
  const draft = await screen.findByLabelText<HTMLInputElement>('Draft', {}, PATIENCE)
  fireEvent.change(draft, { target: { value: 'half a thought' } })
  await press('Settings')
  expect(draft.disabled).toBe(true)
  await press('Close settings')
  expect(screen.getByLabelText('Draft')).toMatchObject({ value: 'half a thought', disabled: false })
})

it('stays where the person is when a dialog gets its answer after it has closed', async () => {
  let nav: Nav | undefined
  DIALOGS.newTask = function Asking({ onClose }) {
    nav = useNav()
    return (
      <button type="button" onClick={onClose}>
        Cancel
      </button>
    )
  }
  await press('New task')
  await press('Cancel')
  act(() => nav?.go({ name: 'search', query: '' }))
  expect(screen.getByRole('button', { name: 'Inbox', current: 'page' })).toBeDefined()
})
