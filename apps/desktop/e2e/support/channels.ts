import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { Locator, Page } from 'playwright-core'
import { vi } from 'vitest'
import type { Teammate, TeammateInWindow } from './openTeam'

const PRESS_MS = 3000

/** The member's row of that conversation. */
export async function channelNamed(member: Teammate, name = 'general') {
  const channel = (await member.query(api.channels.list, {})).find((row) => row.name === name)
  if (!channel) throw new Error(`${member.name} has no conversation "${name}".`)
  return channel
}

/** Posts "Message 1", "Message 2" and so on, in that order. */
export async function postNumbered(member: Teammate, channelId: Id<'channels'>, count: number, from = 1) {
  const ids: Id<'messages'>[] = []
  for (let number = from; number < from + count; number++) {
    ids.push(await member.mutation(api.messages.post, { channelId, body: `Message ${number}` }))
  }
  return ids
}

/** Waits until the window knows of it, too: it opens a conversation at the first unread message. */
export async function readAll({ page, mutation }: TeammateInWindow, channelId: Id<'channels'>): Promise<void> {
  await mutation(api.channels.markRead, { channelId })
  const unread = page.locator('.sidebar').getByText(/\d unread/)
  await unread.first().waitFor({ state: 'detached' })
}

/** Goes there by the sidebar, and answers the message box. */
export async function openChannel(page: Page, name = 'general'): Promise<Locator> {
  const sidebar = page.locator('.sidebar')
  const unfold = sidebar.getByRole('button', { name: 'All conversations' })
  const row = sidebar.getByRole('button', { name: new RegExp(`^(\\S+ )?${name}`) }).and(page.locator('.row'))
  // The list folds once there is more in it, which may come while it is being pressed.
  await vi.waitFor(
    async () => {
      await row.or(unfold).first().waitFor()
      if (await unfold.isVisible()) await unfold.click({ timeout: PRESS_MS })
      await row.first().click({ timeout: PRESS_MS })
    },
    { timeout: 30_000 },
  )
  const box = page.getByPlaceholder(new RegExp(`^Message #?${name}$`))
  await box.waitFor()
  return box
}

export function messageList(page: Page): Locator {
  return page.getByRole('region', { name: 'Messages', exact: true })
}

export function messageSaying(list: Locator, text: string): Locator {
  return list.getByRole('article').filter({ has: list.page().getByText(text, { exact: true }) })
}

/** Presses one of the buttons that a message shows under the pointer. */
export async function actOn(message: Locator, action: string): Promise<void> {
  await message.hover()
  await message.getByRole('toolbar').getByRole('button', { name: action, exact: true }).click()
}
