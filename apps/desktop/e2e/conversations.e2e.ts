import { api } from '@varlo/backend/api'
import { pairMachine } from '@varlo/backend/testing'
import { expect, it } from 'vitest'
import { channelNamed, messageList, openChannel, openTeam, postNumbered, type Teammate } from './support'

it('makes a private channel, says so when it is lost, and shows it again once the member is back', async () => {
  const { ana, ben } = await openTeam(['Ben'], { others: ['Ana', 'Cy'] })
  const { page } = ben
  const form = page.getByRole('dialog', { name: 'New channel' })
  await page.getByRole('button', { name: 'New channel' }).click()
  await form.getByRole('textbox', { name: 'Channel name' }).fill('general')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').first().waitFor()
  await form.getByRole('textbox', { name: 'Channel name' }).fill(' # launch ')
  await form.getByRole('radio', { name: 'Private' }).click()
  await form.getByRole('button', { name: 'Cy' }).click()
  await form.getByRole('button', { name: 'Create' }).click()

  await page.getByRole('button', { name: 'Members, 2' }).click()
  const members = page.getByRole('dialog', { name: 'Members of launch' })
  await members.getByRole('button', { name: 'Remove Cy' }).click()
  await members.getByRole('button', { name: 'Add people' }).click()
  await page.keyboard.type('an')
  await members.getByRole('button', { name: 'Ana' }).click()
  await members.getByRole('button', { name: 'Add', exact: true }).click()
  await members.getByRole('button', { name: 'Remove Ana' }).waitFor()
  const { channelId, members: inIt } = await channelNamed(ana, 'launch')
  expect(inIt).toMatchObject([{ name: 'Ben' }, { name: 'Ana' }])
  await postNumbered(ana, channelId, 1)

  await ben.mutation(api.channels.leave, { channelId })
  await page.getByText("You're no longer in this channel.").waitFor()
  await page.getByRole('heading', { name: 'launch' }).waitFor()
  await ana.mutation(api.channels.addMembers, { channelId, memberIds: [ben.memberId] })
  await messageList(page).getByText('Message 1').waitFor()

  await page.getByRole('button', { name: 'Members, 2' }).click()
  await members.getByRole('button', { name: 'Leave launch' }).click()
  await members.getByRole('button', { name: 'Leave', exact: true }).click()
  await page.getByRole('heading', { name: 'launch' }).waitFor({ state: 'hidden' })
  expect(await ben.query(api.channels.list, {})).toMatchObject([{ name: 'general' }])
})

it('opens direct messages with a run and from a card, warns of output that others see, and closes them', async () => {
  const { host, ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  await (await pairMachine(host, ana)).start(ana)
  const [{ label } = { label: '' }] = await ana.query(api.runs.live, {})
  const opener = page.getByRole('button', { name: 'New direct message' })
  const popover = page.getByRole('dialog', { name: 'New direct message' })

  await opener.click()
  await popover.locator('input:focus').waitFor()
  await page.keyboard.press('Escape')
  await opener.and(page.locator(':focus')).press('Enter')
  await popover.getByRole('list', { name: 'Live runs' }).getByRole('button').click()
  await popover.getByText("output is visible to the whole team, so messages to it aren't private.").waitFor()
  await popover.getByRole('button', { name: 'Open' }).click()
  await page.getByRole('note').getByText('Output visible to the whole team').waitFor()
  await page.getByPlaceholder(`Message ${label}`).fill('How far are you?')
  await page.keyboard.press('Enter')
  await messageList(page).getByText('How far are you?').waitFor()

  // Sent before the window can have the list of runs, which it holds only while someone writes.
  await (await openChannel(page)).evaluate((box, text) => {
    box.focus()
    document.execCommand('insertText', false, text)
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  }, `@${label} hello`)
  await expect
    .poll(() => ana.query(api.messages.search, { query: 'hello' }))
    .toMatchObject({ results: [{ body: expect.stringMatching(/^<@run:\w+> hello$/) }] })
  await page.getByRole('option', { name: /^Ana \(you\) ?, Set a status$/ }).press('Enter')
  await page.getByRole('textbox', { name: 'Your status' }).fill(' At sea ')
  await page.keyboard.press('Enter')
  await page
    .getByRole('option', { name: /^Ana \(you\) ?, At sea$/ })
    .and(page.locator(':focus'))
    .press('b')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Message', exact: true }).click()
  await page.getByPlaceholder('Message Ben').waitFor()

  const bell = page.getByRole('button', { name: 'Notifications for this channel' })
  await bell.click()
  await page.getByRole('menuitemradio', { name: 'Nothing' }).click()
  await bell.click()
  await page.getByRole('menuitem', { name: 'Close conversation' }).click()
  await expect.poll(() => channelNamed(ana, ben.name)).toMatchObject({ closed: true, notify: 'none' })

  await openChannel(page)
  await page.getByRole('option', { name: 'Ben' }).click()
  await page.getByRole('button', { name: 'Message', exact: true }).click()
  await expect.poll(async () => (await channelNamed(ana, ben.name)).closed).toBeUndefined()
})

it('opens a direct message that hundreds of newer ones have taken from the list, from a search and by a link', async () => {
  const others = ['Ben', 'Cy', 'Dee', 'Eli', 'Fay', 'Gus', 'Hal', 'Ida', 'Jo'] as const
  const { ana, teamId, ben, cy, ...team } = await openTeam(['Ana'], { others: [...others] })
  const { page } = ana
  const openWith = async (...members: Teammate[]) => {
    const memberIds = members.map(({ memberId }) => memberId)
    return (await ana.mutation(api.channels.openDirect, { memberIds })).channelId
  }
  const [withBen, withCy] = [await openWith(ben), await openWith(cy)]
  await ana.mutation(api.messages.post, { channelId: withBen, body: 'The tides are in' })
  const people = [ben, cy, team.dee, team.eli, team.fay, team.gus, team.hal, team.ida, team.jo]
  // By the binary digits of a number, each group once.
  const groups = Array.from({ length: 2 ** people.length }, (_none, number) =>
    people.filter((_person, place) => (number >> place) % 2 === 1),
  )
  await Promise.all(
    groups
      .filter(({ length }) => length > 1)
      .slice(0, 310)
      .map((group) => openWith(...group)),
  )
  const isListed = async (id: string) =>
    (await ana.query(api.channels.conversations, {})).some(({ channelId }) => channelId === id)
  await expect.poll(async () => [await isListed(withBen), await isListed(withCy)]).toEqual([false, false])

  const sidebar = page.locator('.sidebar')
  await page.getByRole('button', { name: 'Search messages' }).click()
  await page.getByRole('searchbox').fill('tides')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /The tides are in/ }).click()
  await messageList(page).getByText('The tides are in').waitFor()
  await sidebar.locator('[aria-current]').getByText('Ben', { exact: true }).waitFor()
  expect(await ana.app.launch([`varlo-room://open/team/${teamId}/channel/${withCy}`]).exited).toBe(0)
  await page.getByPlaceholder('Message Cy').waitFor()
  await sidebar.locator('[aria-current]').getByText('Cy', { exact: true }).waitFor()
})
