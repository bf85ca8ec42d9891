import type { Locator, Page } from 'playwright-core'

/** Whatever does something for good counts a press only once it has stood for a while. */
export const READING_MS = 1000

/** Moves the mark, so that letters act on the rows. The list's first row keeps it. */
export async function startInboxKeys(page: Page): Promise<void> {
  await page.keyboard.press('k')
}

/** Gives the marked row's approval, as someone does who has read it. */
export async function allowByKey(page: Page): Promise<void> {
  await page.locator('[data-focused] [data-allow-hint]:not([data-fresh])').waitFor()
  await page.keyboard.press('a')
}

export function inboxRow(page: Page, title: string): Locator {
  return page.getByRole('main').getByRole('group', { name: title, exact: true })
}

/** What a row says: its section, its two lines and its state. Nothing while there is no such row. */
export async function rowWords(page: Page, title: string): Promise<string[]> {
  const rows = await inboxRow(page, title).evaluateAll((found) =>
    found.map((row) => [
      row.closest('section')?.ariaLabel ?? '',
      ...['.inbox-title', '.inbox-reason', '.state'].map((part) => row.querySelector(part)?.textContent?.trim() ?? ''),
    ]),
  )
  return rows[0] ?? []
}

/** The title of the row that the keys act on. */
export function focusedRow(page: Page): Promise<string | null> {
  return page.locator('.inbox-row[data-focused]').getAttribute('aria-label')
}

/** From the page's next load on, Working and Done list their rows. */
export async function unfoldInbox(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const section of ['working', 'done']) localStorage.setItem(`varlo.inbox.${section}Open`, '1')
  })
  await page.reload()
}
