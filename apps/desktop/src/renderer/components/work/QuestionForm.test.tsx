// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { createRunCardClock } from '../../lib/react/useNow'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { QuestionForm } from './QuestionForm'

withTeam()
// Only after the room's host, which the import above makes room for.
const { startThread } = await import('@varlo/backend/testing')

it('a lone question is answered by one press on an option, or by own words that are not blank', async () => {
  const { ana, machine } = await anaWithMachine()
  const { runId, report } = await startThread(machine, ana)
  const options = [{ label: 'Yes', description: 'Yes' }, { label: 'No' }]
  const questions = [{ id: 'ship', header: 'Ship it?', question: 'Ship it?', options, allowCustomAnswer: true }]
  await report('waiting', { prompt: { kind: 'question', text: 'Ship it?', promptId: 'p', questions } })
  render(<QuestionForm run={{ runId }} promptId="p" questions={questions} clock={createRunCardClock()} />, {
    wrapper: InTeam,
  })
  const answered = (ship: string) => expect.poll(() => machine.take(), PATIENCE).toMatchObject([{ answers: { ship } }])
  const type = (value: string) =>
    fireEvent.change(screen.getByLabelText('Ship it?: your own answer'), { target: { value } })

  const yes = await screen.findByRole('button', { name: 'Yes' }, PATIENCE)
  fireEvent.click(yes)
  fireEvent.click(screen.getByRole('button', { name: 'No' }))
  await answered('Yes')
  await expect.poll(() => yes.getAttribute('aria-disabled'), PATIENCE).toBeNull()
  type('  ')
  expect(screen.queryByRole('button', { name: 'Send answer' })).toBeNull()
  type(' On Monday ')
  fireEvent.click(screen.getByRole('button', { name: 'Send answer' }))
  await answered('On Monday')
})
