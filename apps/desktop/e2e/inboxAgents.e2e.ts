import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { makeTeam, personCalled } from '@varlo/backend/testing'
import { loadConfig } from '@varlo/bridge/config'
import { CLAUDE_ENV, startClaudeRun } from '@varlo/bridge/testing/claudeRun'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { startTestBridge } from '@varlo/bridge/testing/testBridge'
import type { Locator } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { inShell, openApp, openHost, type Teammate } from './support'
import { allowByKey, focusedRow, inboxRow, rowWords, startInboxKeys } from './support/inboxView'

it('shows five agents in their own words, and lets the keyboard alone work them off', async () => {
  const host = await openHost()
  const { ana } = await makeTeam(host, ['Ana'])
  async function startBridge(name: string) {
    const { child, home } = await startTestBridge(host, ana, { name, env: CLAUDE_ENV, limits: { slots: 8 } })
    const machine = (await ana.query(api.machines.list, {})).find((listed) => listed.name === name)
    if (!machine) throw new Error(`The room lists no ${name}.`)
    return { child, home, machineId: machine.machineId }
  }

  const laptop = await startBridge('ana-laptop')
  await setToWork(ana, laptop.machineId, 'Printable boarding list', 'wait')
  await expect.poll(async () => (await ana.query(api.inbox.get, {})).working[0]?.state).toBe('working')
  await expect.poll(() => screenOfFirstRun(ana)).toContain('Thinking…')
  // It can't say itself that it goes, and would count as offline only after 90 silent seconds.
  laptop.child.kill('SIGKILL')
  const { token = '' } = await loadConfig(laptop.home)
  await host.anonymous.mutation(api.bridge.goodbye, { token })

  const { machineId } = await startBridge('studio')
  const app = await openApp({ host, person: personCalled('Ana') })
  const { page } = app
  await inShell(page)
  const asker = await setToWork(ana, machineId, 'Migrate the fares', 'ask touch migrated then wait')
  await inboxRow(page, 'Migrate the fares').waitFor()
  const tmux = await startInTmux(ana, machineId, 'Write the release notes')
  tmux.report('waiting', 'Which build should the notes describe?')
  await setToWork(ana, machineId, 'Refund emails', 'say The mail server refused us then exit 3')
  await page.getByText('1 finished').waitFor()
  await setToWork(ana, machineId, 'Winter timetable', 'work 1 then finish')

  await page.getByRole('button', { name: '2 finished, 1 failed Winter timetable, Refund emails' }).waitFor()
  await page.getByText('2 things need you.').waitFor()
  for (const theme of ['light', 'dark'] as const)
    await app.screenshot(`.cache/shots/inbox-agents-${theme}.png`, { theme })
  await tabTo(page.getByRole('button', { name: "Show what's done" }))
  await page.keyboard.press('Enter')

  const like = (pattern: RegExp) => expect.stringMatching(pattern)
  // biome-ignore format: a row to a line
  const rows = {
    'Migrate the fares': ['Needs you', 'Claude Code Migrate the fares', 'Allow Bash? touch migrated', like(/^Waiting /)],
    'Write the release notes': ['Needs you', 'Shell Write the release notes Unfiled', 'Which build should the notes describe?', like(/^Waiting /)],
    'Printable boarding list': ['Machine offline', 'Printable boarding list', 'Claude Code on ana-laptop: Thinking…', like(/^Working, machine offline (now|\dm)$/)],
    'Winter timetable': ['Done', 'Winter timetable', 'Claude Code on studio', like(/^Done .*(now|ago)$/)],
    'Refund emails': ['Done', 'Refund emails', like(/^Claude Code failed on studio \(exit 3\): ./), like(/^Failed /)],
  }
  for (const [title, words] of Object.entries(rows)) await expect.poll(() => rowWords(page, title)).toEqual(words)

  await startInboxKeys(page)
  await allowByKey(page)
  await expect.poll(() => existsSync(join(asker.workspace, 'migrated'))).toBe(true)

  // A plain question is answered where its run lives.
  await expect.poll(() => focusedRow(page)).toBe('Write the release notes')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor({ state: 'attached' })
  await page.keyboard.type('staging\n')
  await expect.poll(tmux.screen).toContain('staging')
  tmux.report('done')
  await page.getByRole('button', { name: /^Inbox/ }).press('Enter')

  await expect.poll(() => focusedRow(page)).toBe('Printable boarding list')
  await startInboxKeys(page)
  await page.keyboard.press('z')
  await page
    .getByRole('menuitem', { name: /^In 1 hour/ })
    .and(page.locator(':focus'))
    .waitFor()
  await page.keyboard.press('j')
  await page.keyboard.press('Enter')
  await page.getByText(/^Snoozed “Printable boarding list” until .*9:00/).waitFor()
  for (const title of ['Write the release notes', 'Winter timetable', 'Refund emails']) {
    await expect.poll(() => focusedRow(page)).toBe(title)
    await page.keyboard.press('s')
  }
  await page.getByText("You're all caught up.", { exact: true }).waitFor()
  await expect
    .poll(() => ana.query(api.inbox.get, {}))
    .toMatchObject({ needsYou: [], working: [{ title: 'Migrate the fares' }], done: [] })
  expect(app.pageErrors).toEqual([])
})

async function setToWork(member: Teammate, machineId: Id<'machines'>, title: string, steps: string) {
  const taskId = await member.mutation(api.tasks.create, { title })
  const run = await startClaudeRun(member, { machineId, taskId })
  await run.type(steps)
  return run
}

async function screenOfFirstRun(member: Teammate): Promise<string> {
  const [terminal] = await member.query(api.terminals.list, {})
  return terminal ? (await member.query(api.terminals.read, { terminalId: terminal.terminalId })).text : ''
}

/** An agent that the room knows only through tmux's options, in a run without a task. */
async function startInTmux(member: Teammate, machineId: Id<'machines'>, title: string) {
  const socket = join(temporaryFolder(), 'tmux')
  const tmux = (...words: string[]) => execFileSync('tmux', ['-S', socket, ...words], { encoding: 'utf8' })
  tmux('-f', '/dev/null', 'new-session', '-d', '-s', 'notes', 'cat')
  onTestFinished(() => void tmux('kill-server'))
  const command = `tmux -S ${socket} attach -t notes`
  await member.mutation(api.runs.start, { machineId, harness: 'shell', command, title })
  return {
    report: (state: string, prompt = '') => tmux('set', '@varlo_prompt', prompt, ';', 'set', '@varlo_state', state),
    screen: () => tmux('capture-pane', '-p'),
  }
}

async function tabTo(control: Locator): Promise<void> {
  await expect
    .poll(
      async () => {
        await control.page().keyboard.press('Shift+Tab')
        return control.evaluate((element) => element === document.activeElement)
      },
      { interval: 0 },
    )
    .toBe(true)
}
