// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { expect, it, vi } from 'vitest'
import { createNav, NavContext } from '../../lib/navigation/nav'
import { START_PLACE } from '../../lib/navigation/place'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { RunPanel } from './RunPanel'

withTeam()

// The page of these tests has none, and a radio button needs one.
Object.assign(window, { PointerEvent: MouseEvent })

/**
 * Waits for the button to appear, since the panel fills in as the backend answers.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }, PATIENCE))
const shows = (text: string | RegExp) => screen.findByText(text, {}, PATIENCE)

/** Ana's own run, without a task, in the drawer. */
async function openRun(start: { repo?: string } = {}) {
  // The run is really started on Ana's machine through the test backend, so the panel reads it by
  // queries as it would in the app.
  const { ana, machine } = await anaWithMachine()
  const run = await machine.start(ana, { title: 'Fares', ...start })
  return { ana, machine, run, ...draw(run.runId) }
}

/**
 * The nav applies each step to shell.place, which lets a test read where a press has led. The
 * shell is returned as one object because its place is replaced on the way.
 */
function draw(runId: Id<'runs'>) {
  const shell = { place: START_PLACE, onClose: vi.fn() }
  const nav = createNav((step) => Object.assign(shell, { place: step(shell.place) }))
  render(
    <NavContext value={nav}>
      <RunPanel runId={runId} onClose={shell.onClose} />
    </NavContext>,
    { wrapper: InTeam },
  )
  return { shell }
}

it('answers each approval once, and stops the run', async () => {
  const { machine, run } = await openRun()
  const promptId = await run.ask('rm x')
  const allow = await screen.findByRole('button', { name: 'Allow' }, PATIENCE)
  fireEvent.click(allow)
  // Pressed straight after Allow, with no wait between, so that it comes before the first answer
  // can be shown. It must have no effect.
  fireEvent.click(screen.getByRole('button', { name: 'Deny' }))
  await shows('You allowed it. Waiting on Studio.')
  await press('Stop')
  await shows('Run stopped')
  // The machine takes nothing until here, so the list holds all that was sent to it: one answer,
  // then the stop. A second answer from Deny would show up as an extra entry.
  expect(await machine.take()).toMatchObject([{ promptId, answer: 'allow' }, { type: 'stop_terminal' }])
})

it('shows what the run was sent, lets its driver limit who writes, and opens a chat with it', async () => {
  const { ana, run, shell } = await openRun()
  await shows('No messages yet.')
  // The default runs only if there is no channel, and fails the test there instead of at a later
  // undefined.
  const [{ channelId } = expect.fail()] = await ana.query(api.channels.list, {})
  // The run's token in the body is what addresses the message to it.
  await ana.mutation(api.messages.post, { channelId, body: `${runToken(run.runId)} how far?` })
  const sent = await screen.findByRole('list', { name: 'Sent to this run' }, PATIENCE)
  // Reads in order: sender, channel, time, text and, at the very end, how the message fared.
  expect(sent.textContent).toMatch(/Ana#general, just now.* how far\?Waiting$/)

  await press('Only me')
  // The help text changes once the run itself has the new setting, so this waits for the round
  // trip.
  await shows(/^Only you and your agents\./)
  await press('Message this run')
  await waitFor(() => expect(shell.place.route.name).toBe('channel'), PATIENCE)

  await run.exit(1)
  // A run that has exited is no longer live, so its messages go. queryByRole gives null where
  // getByRole would throw.
  await waitFor(() => expect(screen.queryByRole('region', { name: 'Messages to this run' })).toBeNull(), PATIENCE)
})

it('files the run in the project that has its repo, and closes', async () => {
  // The run and the project spell the repo with different capitals, so the suggestion depends on
  // both being compared by key.
  const { ana, run, shell } = await openRun({ repo: 'Tidewater/ferry' })
  await ana.mutation(api.projects.create, { name: 'Ferry app', repos: ['tidewater/ferry'] })
  await press('File in Ferry app')
  await waitFor(() => expect(shell.onClose).toHaveBeenCalled(), PATIENCE)
  // Closing alone would not prove the filing, so the run is read back to see that it has a task.
  expect(await ana.query(api.runs.get, { runId: run.runId })).toHaveProperty('taskId')
})

it('also closes after filing in the dialog', async () => {
  // Without a repo there is no suggestion, which leaves the dialog as the way to file.
  const { shell } = await openRun()
  await press('File under a task…')
  fireEvent.click(await screen.findByRole('radio', { name: 'New task' }, PATIENCE))
  await press('File run')
  await waitFor(() => expect(shell.onClose).toHaveBeenCalled(), PATIENCE)
})
