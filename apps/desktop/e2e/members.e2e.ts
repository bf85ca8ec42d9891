import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { startMailServer } from '../../../stand-ins/mail/server'
import { openSettings, openTeam } from './support'

it('lets admins alone invite, renew, revoke, change roles and remove, and shows it all to the others', async () => {
  const { host, ana, ben, di } = await openTeam(['Ana', 'Ben'], { others: ['Di'] })
  const mailServer = await startMailServer()
  await host.setEnv({ SMTP_URL: mailServer.url })
  const [hers, his] = await Promise.all([openSettings(ana.page, 'Members'), openSettings(ben.page, 'Members')])
  const press = (name: string) => ana.page.getByRole('button', { name, exact: true }).click()
  const address = ana.page.getByLabel('Email', { exact: true })
  const link = ana.page.getByText(/\/invite#/)
  const hasFocus = () => hers.evaluate((box) => box.contains(document.activeElement))

  // The menu goes with its row, and the focus doesn't fall to the view behind the settings.
  await hers.getByRole('combobox', { name: 'Role of Di' }).click()
  await ana.page.getByRole('option', { name: 'Member' }).waitFor()
  await ana.mutation(api.members.remove, { memberId: di.memberId })
  await expect.poll(hasFocus).toBe(true)

  await press('Invite someone')
  await address.fill('nobody')
  await press('Send invite')
  await ana.page.getByText('Enter a valid email address.').waitFor()
  await address.fill(ben.email)
  await press('Send invite')
  await ana.page
    .getByRole('alert')
    .getByText(/already/)
    .waitFor()
  expect(await address.getAttribute('aria-invalid')).toBe('false')
  await address.fill('Cy@Example.com')
  await address.press('Enter')
  await ana.page.getByText('Emailing cy@example.com an invite to Tidewater.').waitFor()
  await ana.page.getByRole('status').getByText('Email sent').waitFor()
  const firstLink = await link.innerText()
  expect(mailServer.mails[0]?.text).toContain(firstLink)
  await press('Done')

  await his.getByRole('list', { name: 'Waiting invites' }).getByText('cy@example.com').waitFor()
  expect(await his.getByRole('button', { name: 'Revoke' }).count()).toBe(0)
  for (const control of await his.getByRole('combobox').or(his.getByRole('switch')).all()) {
    expect(await control.isDisabled()).toBe(true)
  }

  await press('Regenerate token')
  await ana.page.getByText('The previous token is invalid.').waitFor()
  expect(await link.innerText()).not.toBe(firstLink)
  await press('Done')
  await press('Revoke')
  await press('Revoke invite')
  await his.getByText('Waiting invites').waitFor({ state: 'hidden' })
  // The button that opened the dialog went with its row.
  await expect.poll(hasFocus).toBe(true)

  // The last admin can't step down: the room's sentence shows, and the role stays.
  const chooseRole = async (name: string, role: string) => {
    await hers.getByRole('combobox', { name: `Role of ${name}` }).click()
    await ana.page.getByRole('option', { name: role }).click()
  }
  await chooseRole('Ana', 'Member')
  await ana.page.getByRole('alert').getByText(/admin/).waitFor()
  await chooseRole('Ben', 'Admin')
  await his.getByRole('button', { name: 'Invite someone', disabled: false }).waitFor()

  // What an admin alone may open goes with the right to it, and the page around it stays.
  await his.getByRole('button', { name: 'Machines' }).click()
  await his.getByRole('tab', { name: 'Team' }).click()
  await his.getByRole('button', { name: 'Add a cloud machine' }).click()
  await ben.page.getByLabel('Name for the machine').fill('pier')
  await chooseRole('Ben', 'Member')
  await his.getByText('No team machines yet. Ask an admin to add one.').waitFor()

  await hers.getByRole('button', { name: 'Remove', disabled: false }).click()
  await ana.page.getByRole('alertdialog', { name: 'Remove Ben?' }).getByRole('button', { name: 'Remove' }).click()
  await ben.page.getByText("You're no longer in Tidewater.").waitFor()
  await ben.page.getByRole('heading', { name: 'No team yet' }).waitFor()
  // What he was still writing would become a team's name.
  await ben.page.keyboard.type('See you tomorrow')
  expect(await ben.page.getByLabel('Create a team').inputValue()).toBe('')
  expect(await ana.query(api.teams.members, {})).toMatchObject([{ name: 'Ana', role: 'admin' }])
  expect([...ana.app.pageErrors, ...ben.app.pageErrors]).toEqual([])
})
