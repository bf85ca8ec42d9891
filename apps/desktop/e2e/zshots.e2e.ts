/*
 * Fills one team with a channel, a thread, a reaction, a pin, a mention and a private channel,
 * then walks a single window through its views and saves a picture at each stop. The data goes in
 * through backend mutations before the channel is opened. From there it is one chain of clicks,
 * each starting from the view that the step before it left, so moving a step can break those after
 * it. Nothing is compared: the run fails when a step throws or times out.
 */
import { api } from '@varlo/backend/api'
import { it } from 'vitest'
import { channelNamed, openChannel, openTeam } from './support'

it('shots', async () => {
  const { maya, priya, wen } = await openTeam(['Maya'], { others: ['Priya', 'Wen', 'Jonas'] })
  const { page, app } = maya
  page.setDefaultTimeout(8000)
  page.on('console', (m) => m.type() === 'error' && console.log(m.text()))
  const { channelId } = await channelNamed(maya)
  await maya.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  await priya.mutation(api.members.heartbeat, { active: true, sessionId: 'a' })
  await priya.mutation(api.members.setStatus, { text: 'On the fare rules until noon' })
  // Resolves to the new message's id, which the reaction, the pin and `replyTo` below need.
  const post = (who: typeof wen, body: string, more = {}) =>
    who.mutation(api.messages.post, { channelId, body, ...more })
  const first = await post(
    priya,
    'Island passes fail at checkout for anyone with two vehicles. Three reports since last night.',
  )
  await wen.mutation(api.messages.react, { messageId: first, emoji: '👀' })
  await wen.mutation(api.messages.pin, { messageId: first })
  await post(maya, 'Where do we lose the second vehicle?')
  const root = await post(
    wen,
    'In the quote. It prices only the first vehicle.\n```\nconst fare = priceOf(pass, vehicles[0])\n```',
  )
  // Sits between the posts on purpose: the reply and the mention come after the read mark,
  // everything above them before it.
  await maya.mutation(api.channels.markRead, { channelId })
  await post(priya, 'Good catch, the vehicle list is right there', { replyTo: root })
  await post(priya, `<@${maya.memberId}> the harbour office would like this out before the 5:40 sailing.`)
  await maya.mutation(api.channels.createPrivate, { name: 'release', memberIds: [wen.memberId, priya.memberId] })
  const box = await openChannel(page)
  // The height follows from the width: 1320 gives 840, and 960 gives 600, the window's own opening
  // and smallest sizes. A name used twice would write to the same path.
  const shot = async (n: string, theme: 'dark' | 'light' = 'dark', width = 1320) => {
    await page.waitForTimeout(400)
    await app.screenshot(`.cache/shots/${n}.png`, { theme, width, height: width < 1000 ? 600 : 840 })
  }
  await shot('1')
  await page.getByRole('button', { name: 'Open thread' }).click()
  await page.getByLabel('Attach files').first().isVisible()
  // Both files exist in memory only. The second has the type of an image but plain text inside, so
  // it can't be drawn as one.
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles([
      { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('hi') },
      { name: 'a.svg', mimeType: 'image/svg+xml', buffer: Buffer.from('hi') },
    ])
  // Typed but not sent, so the next two pictures show a draft.
  await box.fill('Looks good')
  await shot('2', 'light')
  await shot('2s', 'light', 960)
  await page.getByRole('button', { name: 'Pinned messages' }).click()
  await shot('3a')
  await page.getByRole('button', { name: 'New direct message' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Wen' }).click()
  await shot('3')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Search messages' }).click()
  await page.getByRole('searchbox').fill('vehicle')
  await page.keyboard.press('Enter')
  await shot('4', 'light')
  await page.getByRole('combobox', { name: 'When' }).click()
  await page.getByRole('option', { name: 'Today' }).click()
  await page.getByRole('button', { name: /Island passes/ }).click()
  await page.getByRole('button', { name: 'New channel' }).click()
  await page.getByRole('radio', { name: 'Private' }).click()
  await shot('5')
  await page.keyboard.press('Escape')
  await openChannel(page, 'release')
  // The creator and the two in `memberIds` make 3; the team's fourth member stays outside.
  await page.getByRole('button', { name: 'Members, 3' }).click()
  await shot('6', 'light')
  await page.keyboard.press('Escape')
  await page.getByRole('option', { name: /Maya/ }).click()
  await shot('7')
  await page.keyboard.press('Escape')
  await page.getByRole('option', { name: /Priya/ }).click()
  // Without `exact` the name would match any button whose label contains "message".
  await page.getByRole('button', { name: 'Message', exact: true }).click()
  await page.getByPlaceholder('Message Priya').fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByRole('option', { name: /Priya/ }).click()
  await shot('8')
  console.log(app.pageErrors)
})
