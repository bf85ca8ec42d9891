import type { Page } from 'playwright-core'

const LETTERS = { c: 'с', v: 'м' }

/** Control with the key of a Latin letter, as a Russian keyboard sends it. Playwright itself knows only Latin ones. */
export async function pressControlInRussian(page: Page, latin: keyof typeof LETTERS): Promise<void> {
  const code = latin.toUpperCase()
  const keyboard = await page.context().newCDPSession(page)
  const key = { key: LETTERS[latin], code: `Key${code}`, windowsVirtualKeyCode: code.charCodeAt(0), modifiers: 2 }
  for (const type of ['rawKeyDown', 'keyUp'] as const) await keyboard.send('Input.dispatchKeyEvent', { type, ...key })
  await keyboard.detach()
}
