import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button, channelNamed, inShell, openChannel, openTeam } from './support'

it('gives back to its writer alone what was sent while the room was away, also when another person signs in', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const room = await switchFor(page)
  const { channelId } = await channelNamed(ana)
  const box = await openChannel(page)

  room.leave()
  await box.fill('Only Ana says so')
  await box.press('Enter')
  await button(page, 'Account').click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  room.comeBack()
  await page.getByLabel('Name').fill(ben.name)
  await page.getByLabel('Email').fill(ben.email)
  await page.keyboard.press('Enter')
  await inShell(page)
  expect(await (await openChannel(page)).inputValue()).toBe('')
  await page.waitForTimeout(3000)
  expect(await ana.query(api.messages.list, { channelId })).toEqual([])

  await ana.app.signIn({ name: ana.name, email: ana.email })
  await expect.poll(async () => (await openChannel(page)).inputValue()).toBe('Only Ana says so')
})

/** Takes the room away from a window, and gives it back. */
async function switchFor(page: Page) {
  const open = new Set<{ close(): void }>()
  let isAway = false
  await page.routeWebSocket(/\/sync/, (window) => {
    if (isAway) return void window.close()
    open.add(window)
    window.connectToServer()
  })
  await page.reload()
  await inShell(page)
  return {
    leave() {
      isAway = true
      for (const socket of open) socket.close()
      open.clear()
    },
    comeBack() {
      isAway = false
    },
  }
}
