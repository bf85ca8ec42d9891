import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { PUBLISHABLE_KEY, startClerk } from '../../../stand-ins/clerk/testing'
import { PATH_WITH_STAND_INS } from '../../../stand-ins/testing'
import { withBrowserSwitches } from './support/browserSwitches'
import { buildWith } from './support/buildWith'
import { freshComputer, openHost } from './support/openApp'
import { TestApp } from './support/testApp'

const ANA = { name: 'Ana', email: 'ana@example.com' }

it('a hosted build signs in through a provider, takes only its own return, and makes a first team', async () => {
  const host = await openHost()
  const clerk = await startClerk(ANA, () => host.signIn(ANA.name, ANA.email))
  const opened = join(temporaryFolder(), 'opened')
  const env = {
    ...withBrowserSwitches(clerk.browserSwitches),
    PATH: PATH_WITH_STAND_INS,
    XDG_OPEN_STAND_IN_LOG: opened,
  }
  const build = await buildWith('hosted', { VARLO_BUILD_ROOM_URL: host.url, VARLO_BUILD_SIGN_IN_KEY: PUBLISHABLE_KEY })
  const app = new TestApp(freshComputer({ env }), build)
  await app.start()
  const { page } = app

  await page.getByRole('button', { name: /GitHub/ }).click()
  const providerPage = await app.main.waitFor('the browser', () => existsSync(opened) && readFileSync(opened, 'utf8'))
  const back = clerk.approve(providerPage.trim())
  expect(back).toMatch(/^varlo-room:\/\/app\/\?/)
  // Had this one been taken, the right one would find nobody waiting.
  await app.launch(['varlo-room://app/?attempt=guessed&rotating_token_nonce=forged']).exited
  await app.launch([back]).exited

  await page.getByRole('textbox', { name: 'Create a team' }).fill('Kelp')
  await page.keyboard.press('Enter')
  await expect.poll(() => host.as(ANA).query(api.teams.mine, {})).toMatchObject([{ name: 'Kelp' }])
  await page.reload()
  await page.getByRole('button', { name: 'Open user menu' }).click()
  await page.getByText('Sign out').click()
  await page.getByRole('button', { name: /GitHub/ }).waitFor()
  expect([...clerk.userAgents]).toEqual([expect.stringMatching(/ Varlo Roda\/\d/)])
  expect(app.pageErrors).toEqual([])
}, 240_000)
