// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it, vi } from 'vitest'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { DeletedDoc } from './DeletedDoc'

withTeam()

it('keeps what is written while a deleted Doc is saved again', async () => {
  const { ana } = await anaWithMachine()
  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  const { fileId } = await ana.mutation(api.files.save, { projectId, name: 'notes.md', content: '' })
  const file = (await ana.query(api.files.get, { fileId })) ?? expect.fail('There is no file.')
  await ana.mutation(api.files.delete, { fileId })

  const doc = { content: 'The ferry', save: vi.fn(), forget: vi.fn() }
  const onGone = vi.fn()
  render(<DeletedDoc file={file} doc={doc} onGone={onGone} />, { wrapper: InTeam })
  fireEvent.click(await screen.findByRole('button', { name: 'Save as a new Doc' }, PATIENCE))
  doc.content = 'The ferry leaves at eight.'
  await waitFor(() => expect(onGone).toHaveBeenCalled(), PATIENCE)
  const saved = await ana.query(api.files.get, { fileId: onGone.mock.lastCall?.[0] })
  expect(saved?.content).toBe('The ferry leaves at eight.')
})
