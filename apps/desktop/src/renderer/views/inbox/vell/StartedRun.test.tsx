// @vitest-environment jsdom
import { render, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { createNav, NavContext } from '../../../lib/navigation/nav'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../../testing/inTeam'
import { StartedRun } from './StartedRun'

withTeam()

it('calls an open shell live, as the sidebar does', async () => {
  const { ana, machine } = await anaWithMachine()
  const { runId } = await machine.start(ana)
  render(
    <InTeam>
      <NavContext value={createNav(() => {})}>
        <StartedRun runId={runId} />
      </NavContext>
    </InTeam>,
  )
  const open = await screen.findByRole('button', { name: 'Open' }, PATIENCE)
  expect(open.previousElementSibling?.textContent).toBe('Live')
})
