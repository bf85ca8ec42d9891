import { api } from '@varlo/backend/api'
import { personCalled, signUp } from '@varlo/backend/testing'
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { Person } from '../src/shared/signIn'
import { inShell, openApp, openChannel, openSettings, openTeam } from './support'
import { joinVoice, SYNTHETIC_MEDIA, voiceRoom } from './support/calls'

const [maya, tomas] = [personCalled('Maya Lindqvist'), personCalled('Tomas Ferrer')]

it('lets two people make a team and join it, and finds both there after everything was killed', async () => {
  const first = await openApp()
  await signInByCard(first.page, maya)
  await first.page.getByLabel('Create a team').fill('Tidewater')
  await first.page.keyboard.press('Enter')
  await inShell(first.page)
  const settings = await openSettings(first.page, 'Members')
  await settings.getByRole('button', { name: 'Invite someone' }).click()
  await first.page.getByLabel('Email', { exact: true }).fill(tomas.email)
  await first.page.getByRole('button', { name: 'Create invite' }).click()
  await first.page.getByText(`Send ${tomas.email} this link to join Tidewater.`).waitFor()
  const link = await first.page.getByText(/\/invite#/).innerText()
  await first.page.getByRole('button', { name: 'Done' }).click()

  // The link waits through a sign-in with the wrong address, the switch of account, and the next sign-in.
  const host = { dataFolder: first.computer.roomData }
  const second = await openApp({ host, args: [`varlo-room://invite/${link.split('#')[1]}`] })
  await signInByCard(second.page, personCalled('Someone Else'))
  await second.page.getByRole('button', { name: 'Switch account' }).click()
  await signInByCard(second.page, tomas)
  await second.page.getByRole('button', { name: 'Join team' }).click()
  await inShell(second.page)
  await settings.getByRole('cell', { name: tomas.name }).first().waitFor({ timeout: 5000 })

  await Promise.all([first.kill(), second.kill()])
  first.computer.killOwnRoom()
  await Promise.all([first.start(), second.start()])
  for (const { page, pageErrors } of [first, second]) {
    await inShell(page)
    const table = (await openSettings(page, 'Members')).getByRole('table')
    expect(await table.innerText()).toMatch(/Maya Lindqvist.*Admin.*Tomas Ferrer.*Member/s)
    expect(pageErrors).toEqual([])
  }
})

it('opens a second team that the person joins, follows links between the two, and falls back when one is lost', async () => {
  const { host, teamId, ana } = await openTeam(['Ana'])
  const { page } = ana
  const ben = await signUp(host, 'Ben')
  const kelp = await ben.mutation(api.teams.create, { name: 'Kelp' })
  const { url } = await ben.mutation(api.invites.create, { email: ana.email, role: 'member', sendEmail: false })

  await page.getByRole('button', { name: 'Tidewater' }).click()
  await page.getByRole('menuitem', { name: 'Create or join a team' }).click()
  await page.getByLabel('Join with an invite token').fill(` ${url} `)
  await page.getByRole('button', { name: 'Join', exact: true }).click()
  await inShell(page, 'Kelp')

  ana.app.launch(['varlo-room://open/team/nobodys'])
  await page.getByText("This link doesn't open anything you can see.").waitFor()
  ana.app.launch([`varlo-room://open/team/${teamId}/settings/appearance`])
  await page.getByRole('radiogroup', { name: 'Theme' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Tidewater' }).click()
  await page.getByRole('menuitemradio', { name: 'Kelp' }).click()
  await inShell(page, 'Kelp')

  const { memberId } = await ana.query(api.members.me, { teamId: kelp })
  await ben.mutation(api.members.remove, { memberId })
  await inShell(page, 'Tidewater')
})

it('neither joins a team nor leaves a call by the next words of whoever writes when the link is opened', async () => {
  const { host, ana } = await openTeam(['Ana'], { env: SYNTHETIC_MEDIA })
  const { page } = ana
  const ben = await signUp(host, 'Ben')
  await ben.mutation(api.teams.create, { name: 'Kelp' })
  const { url } = await ben.mutation(api.invites.create, { email: ana.email, role: 'member', sendEmail: false })
  const invite = `varlo-room://invite/${url.split('#')[1]}`
  await joinVoice(page)
  const box = await openChannel(page)
  await box.fill('See you')

  async function writeOnAt(question: Locator) {
    await question.and(page.locator(':focus-within')).waitFor()
    await page.keyboard.type(' at nine')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Escape')
    await question.waitFor({ state: 'detached' })
    expect(await box.inputValue()).toBe('See you')
    expect(await box.evaluate((field) => field === document.activeElement)).toBe(true)
  }
  ana.app.launch([invite])
  await writeOnAt(page.getByRole('dialog', { name: 'Join Kelp?' }))
  ana.app.launch([invite])
  await page.getByRole('dialog', { name: 'Join Kelp?' }).waitFor()
  await page.keyboard.press('Tab')
  await page.getByRole('button', { name: 'Join team' }).press('Enter')
  await writeOnAt(page.getByRole('alertdialog', { name: 'Switch to Kelp?' }))
  await voiceRoom(page).getByText('Connected').waitFor()
})

async function signInByCard(page: Page, { name, email }: Person): Promise<void> {
  await page.getByLabel('Name', { exact: true }).fill(name)
  await page.getByLabel('Email').fill(email)
  await page.keyboard.press('Enter')
}
