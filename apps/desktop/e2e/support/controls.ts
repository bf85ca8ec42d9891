import type { Locator, Page } from 'playwright-core'

export function button(within: Page | Locator, name: string | RegExp): Locator {
  return within.getByRole('button', { name, exact: true })
}

export function dialog(page: Page, name: string): Locator {
  return page.getByRole('dialog', { name, exact: true })
}

/** Waits until the text stands there, also as part of a longer one. */
export function shows(within: Page | Locator, text: string | RegExp): Promise<void> {
  return within.getByText(text).first().waitFor()
}

export async function openBoard(page: Page, project: string): Promise<void> {
  const fold = button(page, 'Projects')
  if ((await fold.getAttribute('aria-expanded')) === 'false') await fold.click()
  await button(page, project).last().click()
}
