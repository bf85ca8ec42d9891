import type { Locator, Page } from 'playwright-core'

/** Goes to the terminal of the run without a task that has this title. */
export async function openUnfiledTerminal(page: Page, title: string): Promise<void> {
  await (await unfiledTerminalButton(page, title)).click()
  await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'attached' })
}

export async function unfiledTerminalButton(page: Page, title: string): Promise<Locator> {
  await page.getByRole('button', { name: /^Unfiled/ }).click()
  return page.getByRole('listitem').filter({ hasText: title }).getByRole('button', { name: 'Open terminal' })
}

/** Waits until a row of the terminal's screen holds this. */
export function onScreen(page: Page, text: string | RegExp): Promise<void> {
  return page.locator('.xterm-rows > div').filter({ hasText: text }).first().waitFor()
}

export async function typeLine(page: Page, line: string): Promise<void> {
  await page.keyboard.type(line)
  await page.keyboard.press('Enter')
}
