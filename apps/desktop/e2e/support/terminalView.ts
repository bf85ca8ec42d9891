import { api } from '@varlo/backend/api'
import { terminalOf } from '@varlo/backend/testing'
import { startTestBridge } from '@varlo/bridge/testing'
import type { Access } from '@varlo/protocol'
import type { TestHost } from '@varlo/room-host/testing'
import type { Locator, Page } from 'playwright-core'
import type { Teammate } from './openTeam'

/** Gives a member a real bridge, on "Workbench", and runs a command there without a task. */
export async function runOnRealBridge(
  host: TestHost,
  member: Teammate,
  run: { title: string; command: string },
  access?: Access,
) {
  // The person's own login shell could print anything.
  const bridge = await startTestBridge(host, member, {
    env: { SHELL: '/bin/sh' },
    limits: access && { mostOpenAccess: access },
  })
  const machine = (await member.query(api.machines.list, {})).find(({ machineId }) => machineId === bridge.machineId)
  if (!machine) throw new Error("The room doesn't list the machine.")
  const started = await member.mutation(api.runs.start, {
    machineId: machine.machineId,
    harness: 'shell',
    access,
    ...run,
  })
  return { bridge, runId: started.runId, terminalId: terminalOf(started) }
}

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
