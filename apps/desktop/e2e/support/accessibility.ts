import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type Axe from 'axe-core'
import type { Page } from 'playwright-core'

declare const axe: typeof Axe

const AXE_SOURCE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
// Of less weight, or off by default, and held all the same.
const ALSO_HELD = ['label-content-name-mismatch', 'aria-allowed-role', 'empty-table-header']

// The kit sets these around an open menu. They pass the focus on at once, which axe-core can't know.
const FOCUS_GUARDS = '[data-base-ui-focus-guard]'

/** What axe-core finds serious or critical in the page as it stands, in both themes: a line for each element. */
export async function accessibilityFaults(page: Page, within = 'html'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(`${AXE_SOURCE}; null`)
  return page.evaluate(
    async ({ alsoHeld, context }) => {
      const root = document.documentElement
      const before = root.dataset.theme ?? ''
      const faults: string[] = []
      for (const theme of ['dark', 'light']) {
        root.dataset.theme = theme
        // A colour on its way has neither theme's contrast.
        const ending = document
          .getAnimations()
          .filter((motion) => motion.effect?.getComputedTiming().endTime !== Infinity)
        for (const motion of ending) motion.finish()
        const rules = Object.fromEntries(alsoHeld.map((id) => [id, { enabled: true }]))
        const { violations } = await axe.run(context, { rules, iframes: false, resultTypes: ['violations'] })
        for (const { id, impact, nodes } of violations) {
          if (impact !== 'serious' && impact !== 'critical' && !alsoHeld.includes(id)) continue
          for (const { html, failureSummary } of nodes)
            faults.push(`${theme} ${id}: ${html.slice(0, 160)} ${failureSummary}`)
        }
      }
      root.dataset.theme = before
      return faults
    },
    { alsoHeld: ALSO_HELD, context: { include: within, exclude: FOCUS_GUARDS } },
  )
}

/** Waits until the focus is on something that can be worked with, and not on the page's body. */
export async function focusIsKept(page: Page): Promise<void> {
  await page.waitForFunction(() => document.activeElement?.matches(':not(body, :disabled)'))
}
