import { api } from '@varlo/backend/api'
import { pairMachine, startThread } from '@varlo/backend/testing'
import type { Locator } from 'playwright-core'
import { expect, it } from 'vitest'
import { startGateway } from '../../../stand-ins/gateway/testing'
import {
  button,
  channelNamed,
  dialog,
  docText,
  inShell,
  openChannel,
  openFiles,
  openTeam,
  openUnfiledTerminal,
  shows,
  threadButton,
} from './support'
import { inboxRow } from './support/inboxView'
import { pairBox, pairWith } from './support/pairs'
import { roomSwitch } from './support/roomSwitch'

it('gives back to its writer alone what was sent while the room was away, also when another person signs in', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()
  const { channelId } = await channelNamed(ana)
  await ana.mutation(api.messages.post, { channelId, body: 'From before' })
  const box = await openChannel(page)
  await shows(page, 'From before')

  room.leave()
  await box.fill('Only Ana says so')
  await box.press('Enter')
  await box.press('ArrowUp')
  expect(await page.getByRole('textbox', { name: 'Edit message' }).count()).toBe(0)
  await button(page, 'Account').click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  room.comeBack()
  await page.getByLabel('Name').fill(ben.name)
  await page.getByLabel('Email').fill(ben.email)
  await page.keyboard.press('Enter')
  await inShell(page)
  expect(await (await openChannel(page)).inputValue()).toBe('')
  await page.waitForTimeout(3000)
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([{ body: 'From before' }])

  await ana.app.signIn({ name: ana.name, email: ana.email })
  await expect.poll(async () => (await openChannel(page)).inputValue()).toBe('Only Ana says so')
})

it('gives an agent each order once, and each answer only to its own question', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()

  const gateway = await startGateway()
  const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  await ana.mutation(api.a2a.connect, { agentId, cardUrl: gateway.url })
  const taskId = await ana.mutation(api.tasks.create, { title: 'Release 2.4' })
  gateway.behaviour.onMessage = 'work Packing then wait then ask Keep the old files?'
  await ana.mutation(api.runs.start, { taskId, via: 'agent', agentId })
  await expect.poll(() => gateway.heard).toHaveLength(1)
  gateway.behaviour.onMessage = 'ask Take staging?'
  const { runId } = await ana.mutation(api.runs.start, { taskId, via: 'agent', agentId })
  const row = inboxRow(page, 'Release 2.4')
  const answer = row.getByRole('textbox', { name: 'Answer Atlas' })
  await answer.fill('yes')
  await page.reload()
  await expect.poll(() => answer.inputValue()).toBe('yes')
  gateway.behaviour.onMessage = 'ask Delete the old database?'
  await ana.mutation(api.runs.reply, { runId, text: 'production' })
  await row.getByText('Delete the old database?').waitFor()
  expect(await answer.inputValue()).toBe('')
  // Above the field stands what it answers, also once an earlier run asks, too.
  await answer.click()
  gateway.goOn()
  await row.getByText('Delete the old database?; 1 more waiting').waitFor()

  const machine = await pairMachine(host, ana)
  await startThread(machine, ana)
  const orders = async () => (await machine.take()).filter(({ type }) => type === 'send_thread_message')
  const box = page.getByRole('textbox', { name: 'Message Claude Code' })
  const openThread = async () => (await threadButton(page, 'Claude Code run')).click()
  await openThread()
  await box.fill('Deploy it')
  room.isHeard = false
  await box.press('Enter')
  await expect.poll(orders).toMatchObject([{ text: 'Deploy it' }])
  room.isHeard = true
  await page.reload()
  await openThread()
  await expect.poll(() => box.inputValue()).toBe('Deploy it')
  await box.press('Enter')
  await expect.poll(() => box.inputValue()).toBe('')
  expect(await orders()).toEqual([])
})

it('hears sentences in a row one by one from every box, with the room far away, and also when it is older', async () => {
  const { ana, ben, host } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

  async function sendsInARow(box: Locator, heard: () => Promise<string[]>, enter = 'Enter') {
    const sent = ['Start with Dutch', 'then Danish', '덴마크', 'Older']
    // A box sends again once the answer to its last message is drawn.
    const isHeard = (count: number) =>
      expect
        .poll(async () => {
          await page.keyboard.press(enter)
          return heard()
        })
        .toEqual(sent.slice(0, count))
    room.delayMs = 100
    await box.click()
    await page.keyboard.type('Start with Dutch')
    await page.keyboard.press(enter)
    await page.keyboard.type('then Danish')
    await expect.poll(() => box.inputValue()).toBe('then Danish')
    await isHeard(2)

    // Korean letters are put together from several keys. The answer comes in the middle of one.
    await compose('ㄷ')
    await page.waitForTimeout(3 * room.delayMs)
    await compose('데')
    await compose('덴')
    await page.keyboard.insertText('덴')
    await page.keyboard.insertText('마크')
    await expect.poll(() => box.inputValue()).toBe('덴마크')
    await isHeard(3)
    await expect.poll(() => box.inputValue()).toBe('')

    room.delayMs = 0
    room.isOlder = true
    await page.keyboard.type('Older')
    await isHeard(4)
    room.isOlder = false
  }

  const pairId = await pairWith(ana, ben)
  await button(page, 'All conversations').click()
  await button(page, /^Ben/).last().click()
  await sendsInARow(pairBox(page), async () =>
    (await ana.query(api.pairs.messages, { pairId })).messages.map(({ body }) => body),
  )

  const machine = await pairMachine(host, ana)
  const thread = await startThread(machine, ana, { title: 'Translate' })
  const orders: string[] = []
  await (await threadButton(page, 'Translate')).click()
  await sendsInARow(page.getByRole('textbox', { name: 'Message Claude Code' }), async () => {
    for (const message of await machine.take()) if (message.type === 'send_thread_message') orders.push(message.text)
    return orders
  })
  await thread.report('working')

  const { terminalId } = await (await pairMachine(host, ben)).start(ben, { title: 'Fares', access: 'suggest' })
  await openUnfiledTerminal(page, 'Fares')
  await button(page, 'Show suggestions and activity').click()
  await sendsInARow(page.getByRole('textbox', { name: 'Suggest a command' }), async () =>
    (await ben.query(api.terminals.suggestions, { terminalId })).map(({ command }) => command),
  )

  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  const { fileId } = await ana.mutation(api.files.save, { projectId, name: 'fares.md', content: 'Cars first.' })
  await ben.mutation(api.comments.add, { fileId, body: 'Which languages?', pin: { kind: 'file' } })
  await openFiles(page, 'Ferry')
  await page.getByRole('group', { name: 'Comment 1' }).click()
  const replies = async () => (await ana.query(api.comments.list, { fileId }))[0]?.replies.map(({ body }) => body) ?? []
  await sendsInARow(page.getByRole('textbox', { name: 'Reply' }), replies, 'Control+Enter')
  // Its box closes with the answer, unless the next comment has begun, or has its place.
  const written = () => page.getByRole('textbox', { name: 'Write a comment' }).inputValue()
  room.delayMs = 500
  await button(page, 'On the whole file').click()
  await page.keyboard.type('Cars last')
  await page.keyboard.press('Control+Enter')
  await page.keyboard.type('Bikes first')
  await expect.poll(written).toBe('Bikes first')
  await page.keyboard.press('Control+Enter')
  await docText(page).getByText('Cars').dblclick()
  await page.locator('.doc-bubble').click()
  await expect.poll(written).toBe('')
  await page.keyboard.type('All cars?')
  expect(await written()).toBe('All cars?')
  room.delayMs = 0

  const gateway = await startGateway()
  const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  await ana.mutation(api.a2a.connect, { agentId, cardUrl: gateway.url })
  const taskId = await ana.mutation(api.tasks.create, { title: 'Release 2.4', projectId })
  await ana.mutation(api.runs.start, { taskId, via: 'agent', agentId })
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await page.locator('.board-card').click()
  await page.getByPlaceholder('Continue with Atlas').waitFor()
  await sendsInARow(page.getByRole('textbox', { name: 'Message Atlas' }), async () =>
    gateway.heard.slice(1).map(({ text }) => text),
  )
})

it('takes what is typed behind a correction, an answer and a new task for the next one, with the room far away', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()
  room.delayMs = 100

  const gateway = await startGateway()
  const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  await ana.mutation(api.a2a.connect, { agentId, cardUrl: gateway.url })
  const atlas = (await ana.query(api.teams.members, {})).find(({ name }) => name === 'Atlas')
  const { channelId } = await channelNamed(ana)
  gateway.behaviour.onMessage = 'wait then finish Noted.'
  await ana.mutation(api.messages.post, { channelId, body: `<@${atlas?.memberId}> Translate the site` })
  await expect.poll(() => gateway.heard).toHaveLength(1)
  await ana.mutation(api.messages.post, { channelId, body: `<@${atlas?.memberId}> Start with Dutch` })
  const box = await openChannel(page)
  await shows(page, 'Start with Dutch')
  await box.press('ArrowUp')
  const editor = page.getByRole('textbox', { name: 'Edit message' })
  await editor.press('End')
  await page.keyboard.type(' and Danish')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Lunch?')
  await editor.waitFor({ state: 'detached' })
  expect(await box.inputValue()).toBe('Lunch?')
  gateway.goOn()
  await expect.poll(() => gateway.heard[1]?.text).toBe('@Atlas Start with Dutch and Danish')

  const machine = await pairMachine(host, ana)
  const thread = await startThread(machine, ana, { title: 'Translate' })
  await (await threadButton(page, 'Translate')).click()
  const threadBox = page.getByRole('textbox', { name: 'Message Claude Code' })
  const ask = (promptId: string) =>
    thread.report('waiting', { prompt: { kind: 'approval', text: 'Tools: ls', action: 'ls', promptId } })
  // Whoever only answers gets the focus there, but no box beside the next question.
  await ask('one')
  await button(page, 'Allow').click()
  await thread.report('working')
  await expect.poll(() => threadBox.evaluate((box) => box === document.activeElement)).toBe(true)
  await ask('two')
  await button(page, 'Message Claude Code instead').waitFor()
  await thread.report('working')
  await threadBox.click()
  await page.keyboard.type('Not the menus')
  await ask('three')
  await button(page, 'Allow').waitFor()
  await page.keyboard.press('Enter')
  await shows(page, 'Queued: Not the menus')
  await page.keyboard.type('Nor the prices')
  expect(await threadBox.inputValue()).toBe('Nor the prices')

  await button(page, 'Back').click()
  await button(page, 'New task').last().click()
  await page.getByLabel('Title').fill('Price the ferry')
  await page.keyboard.press('Enter')
  await page.keyboard.type(' in crowns')
  await dialog(page, 'Task').waitFor()
  await page.keyboard.press('Escape')
  await button(page, 'New task').last().click()
  expect(await page.getByLabel('Title').inputValue()).not.toContain('Price')
})
