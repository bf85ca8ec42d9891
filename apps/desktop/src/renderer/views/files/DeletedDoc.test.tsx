// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it, vi } from 'vitest'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { DeletedDoc } from './DeletedDoc'

withTeam()

it.each([
  ['as it is written on', [], 'notes.md', 'notes.md'],
  ['beside others of its name', ['Notes.md', 'notes (2).md'], 'notes.md', 'notes (3).md'],
  [
    'under a name as long as it may be',
    [`${'n'.repeat(197)}.md`],
    `${'n'.repeat(197)}.md`,
    `${'n'.repeat(193)} (2).md`,
  ],
])('saves a deleted Doc again, %s', async (_how, others, name, expected) => {
  const { ana } = await anaWithMachine()
  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  const { fileId } = await ana.mutation(api.files.save, { projectId, name, content: '' })
  const file = (await ana.query(api.files.get, { fileId })) ?? expect.fail('There is no file.')
  await ana.mutation(api.files.delete, { fileId })
  for (const other of others) await ana.mutation(api.files.save, { projectId, name: other, content: 'Another' })

  const doc = { content: 'The ferry', save: vi.fn(), forget: vi.fn() }
  const onGone = vi.fn()
  render(<DeletedDoc file={file} doc={doc} onGone={onGone} />, { wrapper: InTeam })
  fireEvent.click(await screen.findByRole('button', { name: 'Save as a new Doc' }, PATIENCE))
  doc.content = 'The ferry leaves at eight.'
  await waitFor(() => expect(onGone).toHaveBeenCalled(), PATIENCE)
  const saved = await ana.query(api.files.get, { fileId: onGone.mock.lastCall?.[0] })
  expect(saved).toMatchObject({ name: expected, content: 'The ferry leaves at eight.' })
})
