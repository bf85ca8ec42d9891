// @vitest-environment jsdom
import { render } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import type { NotifyAnswer } from '../../../shared/notifySpec'
import { desktop } from '../../lib/app/desktop'
import { CallProvider } from '../../lib/call/CallProvider'
import { createNav, NavContext } from '../../lib/navigation/nav'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { Signals } from './Signals'

withTeam()

it("sends a banner's Allow to the run's machine, and ends its banners with the team", async () => {
  const banners: Omit<NotifyAnswer, 'choice'>[] = []
  let click = (_answer: NotifyAnswer) => {}
  const { reconcileNotifications, endNotificationSession } = Object.assign(desktop, {
    notify: async (request, session) => void banners.push({ request, session }),
    reconcileNotifications: vi.fn(),
    endNotificationSession: vi.fn(),
    onNotification(listener) {
      click = listener
      return () => {}
    },
  } satisfies typeof desktop)

  const { ana, machine } = await anaWithMachine()
  const run = await machine.start(ana)
  const { unmount } = render(
    <CallProvider>
      <NavContext value={createNav(() => {})}>
        <Signals sounds notifications />
      </NavContext>
    </CallProvider>,
    { wrapper: InTeam },
  )
  await expect.poll(() => reconcileNotifications, PATIENCE).toHaveBeenCalled()

  const promptId = await run.ask('make')
  await expect.poll(() => banners, PATIENCE).toHaveLength(1)
  for (const banner of banners) click({ ...banner, choice: 'allow' })
  await expect
    .poll(() => machine.take(), PATIENCE)
    .toMatchObject([{ type: 'answer_prompt', promptId, answer: 'allow' }])
  unmount()
  expect(endNotificationSession).toHaveBeenCalledWith(banners[0]?.session)
})
