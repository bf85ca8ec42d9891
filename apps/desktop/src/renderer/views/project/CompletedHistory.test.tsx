// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it, vi } from 'vitest'
import { createNav, NavContext } from '../../lib/navigation/nav'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { ProjectView } from './ProjectView'

const room = withTeam()

it('leaves the open tasks in place when it fails, and loads at the next try', async () => {
  const { ana, machine } = await anaWithMachine()
  await ana.mutation(api.tasks.create, { title: 'Still open' })
  const taskId = await ana.mutation(api.tasks.create, { title: 'Long closed' })
  const run = await machine.start(ana, { taskId })
  await run.exit()
  await ana.mutation(api.tasks.keepRun, { taskId, runId: run.runId })

  const watchQuery = room.client.watchQuery.bind(room.client)
  const failing = vi
    .spyOn(room.client, 'watchQuery')
    .mockImplementation((...[query, args]) => watchQuery(query, args.closedOnly ? { ...args, refused: true } : args))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  render(
    <NavContext value={createNav(() => {})}>
      <ProjectView />
    </NavContext>,
    { wrapper: InTeam },
  )
  fireEvent.click(await screen.findByRole('button', { name: 'Show completed history' }, PATIENCE))
  await screen.findByText("Couldn't load completed tasks.", {}, PATIENCE)
  expect(screen.queryByText('Still open')).not.toBeNull()

  failing.mockRestore()
  fireEvent.click(screen.getByRole('button', { name: 'Retry completed history' }))
  await screen.findByText('Long closed', {}, PATIENCE)
})
