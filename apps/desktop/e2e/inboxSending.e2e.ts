import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { startGateway } from '../../../stand-ins/gateway/testing'
import {
  accessibilityFaults,
  button,
  conversation,
  dialog,
  machineWithT3,
  openTeam,
  redrawnDuring,
  shows,
} from './support'
import { inboxRow, unfoldInbox } from './support/inboxView'
import { pressControlInRussian } from './support/russianKeyboard'

it('a sentence becomes a task with a running thread, and a refused one stays in the box', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const box = page.getByRole('textbox', { name: 'What should an agent do?' })

  const tooLong = ` ${'A very long tale. '.repeat(3000)}`
  await box.fill(tooLong)
  await box.press('Enter')
  await shows(page.locator('.toasts'), /description/i)
  expect(await box.inputValue()).toBe(tooLong)

  await box.fill('Count the buoys\nAll of them.')
  await box.press('Enter')
  await shows(page, 'Saved as a task. No machine has T3 Code connected to start a thread.')
  await shows(dialog(page, 'Task'), 'All of them.')
  await page.keyboard.press('Escape')
  expect(await box.inputValue()).toBe('')

  await machineWithT3(host, ana)
  await box.fill('say Every vehicle is priced now.')
  await button(page, 'Start a thread').click()
  await conversation(page).getByText('Every vehicle is priced now.', { exact: true }).waitFor()

  await button(page, /^Inbox/).click()
  await unfoldInbox(page)
  await inboxRow(page, 'say Every vehicle is priced now.').waitFor()
  await box.pressSequentially('Ask the harbour')
  await button(page.getByRole('main'), 'New task').click()
  expect(await dialog(page, 'New task').getByLabel('Title').inputValue()).toBe('Ask the harbour')
  await button(page, 'Create task').click()
  await shows(dialog(page, 'Task'), 'Ask the harbour')
  await page.keyboard.press('Escape')
  expect(await box.inputValue()).toBe('')
  expect(await redrawnDuring(page, '.inbox-row', () => box.pressSequentially('jasz'))).toEqual([])

  for (const keys of ['Control+a', 'Control+x']) await box.press(keys)
  await box.blur()
  await pressControlInRussian(page, 'v')
  await expect.poll(() => box.inputValue()).toBe('jasz')
})

it('a chosen Vell answers above the box, and what is written to it goes nowhere else unasked', async () => {
  const { ana } = await openTeam(['Ana'])
  const { page } = ana
  const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  const gateway = await startGateway()
  await ana.mutation(api.a2a.connect, { agentId, cardUrl: gateway.url })
  await ana.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const main = page.getByRole('main')
  const box = page.getByRole('textbox', { name: 'What should an agent do?' })
  const talk = page.getByRole('list', { name: 'Your conversation with Atlas' })

  await button(main, 'New thread').click()
  await page.getByRole('menuitemradio', { name: 'Atlas', exact: true }).click()
  await page.getByRole('textbox', { name: 'Message Atlas' }).fill('Why is the early sailing always full?')
  await button(main, 'Send').click()
  await button(talk, 'Make it a task').waitFor()
  const { channelId, memberId } = (await ana.query(api.members.vell, {})) ?? expect.fail()
  const unread = async () => (await ana.query(api.channels.list, {})).find((row) => row.channelId === channelId)?.unread
  expect(await unread()).toBeGreaterThan(0)
  await button(talk, 'Make it a task').click()
  await shows(dialog(page, 'Task'), 'Why is the early sailing always full?')
  await expect.poll(unread).toBe(0)
  await page.keyboard.press('Escape')

  await button(main, 'Atlas').click()
  await page.getByRole('menuitemradio', { name: 'Scout Gets it as a task' }).click()
  await page.getByRole('textbox', { name: 'What should an agent do?' }).fill('Count the buoys')
  await button(main, 'Give to Scout').click()
  await shows(dialog(page, 'Task'), 'Scout')
  await page.keyboard.press('Escape')

  const runs = (await ana.query(api.inbox.get, {})).working.flatMap((row) => row.runs)
  const given = runs.find(({ harness }) => harness === 'agent') ?? expect.fail()
  await ana.mutation(api.messages.post, { channelId, body: 'And this one?', mentionedRuns: [given.runId] })
  await shows(talk, 'Gave it to an agent')
  // Coming later, this answer would pass for one to the next message.
  await talk.getByText('Noted.').nth(1).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button(main, 'Scout').click()
  for (const theme of ['dark', 'light'] as const) await ana.app.screenshot(`.cache/shots/vell-${theme}.png`, { theme })

  gateway.behaviour.onMessage = 'fail The timetable is locked.'
  await ana.mutation(api.messages.post, { channelId, body: `Go on, <@${memberId}>` })
  await shows(talk, 'Go on, @Atlas')
  const trouble = "Atlas couldn't finish: The timetable is locked."
  await talk.locator('[data-own]').getByText(trouble).waitFor()
  expect(await talk.getByText(trouble).count()).toBe(1)
  await page.getByRole('menuitemradio', { name: 'Atlas Your Vell' }).click()
  await page.getByRole('textbox', { name: 'Message Atlas' }).fill('I am thinking of leaving')
  await ana.mutation(api.a2a.disconnect, { agentId })
  await shows(main, "Can't reach Atlas, your Vell, so messages start a thread until it can.")
  const tasks = async () => (await ana.query(api.tasks.board, {})).map(({ title }) => title)
  const before = await tasks()
  await box.press('Enter')
  await shows(page, 'You began this message to Atlas, in private.')
  await button(page.getByRole('alertdialog'), 'Keep writing').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  expect([await tasks(), await box.inputValue()]).toEqual([before, 'I am thinking of leaving'])
  await box.press('Enter')
  await button(page.getByRole('alertdialog'), 'Start a thread').click()
  await shows(dialog(page, 'Task'), 'I am thinking of leaving')
  await page.keyboard.press('Escape')
  await button(main, 'New thread').click()
  await page.getByRole('menuitem', { name: 'No Vell (start a thread)' }).click()
  await talk.waitFor({ state: 'detached' })
  await button(main, 'New thread').waitFor()
})
