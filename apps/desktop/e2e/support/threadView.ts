import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { exchangePairingToken } from '@varlo/bridge/adapters/t3/t3client'
import { updateConfig } from '@varlo/bridge/config'
import { startTestBridge } from '@varlo/bridge/testing'
import type { TestHost } from '@varlo/room-host/testing'
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import { startT3, type T3 } from '../../../../stand-ins/t3/testing'
import { button, dialog } from './controls'
import { inboxRow, unfoldInbox } from './inboxView'
import { openApp, openHost } from './openApp'
import type { Teammate } from './openTeam'

/** The stand-in for T3 Code, and a real bridge of this member that is paired with it. */
export async function machineWithT3(host: TestHost, member: Teammate) {
  const t3 = await startT3()
  const session = await exchangePairingToken(t3.url, t3.pairingToken())
  const env = { VARLO_T3_PROJECT: t3.project.id }
  const bridge = await startTestBridge(host, member, { limits: { mostOpenAccess: 'drive' }, env, t3: session })
  return { t3, bridge, machineId: await connectedMachine(member) }
}

/** Ana's app, whose own bridge has a session with the stand-in. `expiresAt` is what the bridge believes of it. */
export async function appWithT3(t3: T3, expiresAt?: number) {
  const host = await openHost()
  const { ana } = await makeTeam(host, ['Ana'])
  const app = await openApp({ host, bridge: true })
  const session = await exchangePairingToken(t3.url, t3.pairingToken())
  await updateConfig(app.computer.bridgeHome, (config) => Object.assign(config, { t3: { ...session, expiresAt } }))
  await app.signIn({ name: ana.name, email: ana.email })
  await connectedMachine(ana)
  return { app, ana }
}

/** Opens the drawer of the run without a task that the Inbox lists with this title, and gives its way to the thread. */
export async function threadButton(page: Page, title: string): Promise<Locator> {
  await unfoldInbox(page)
  await inboxRow(page, title).getByRole('button').first().click()
  return button(dialog(page, 'Run'), 'Open thread')
}

export function conversation(page: Page): Locator {
  return page.getByRole('region', { name: 'Conversation' })
}

async function connectedMachine(member: Teammate) {
  const machines = () => member.query(api.machines.list, {})
  await expect.poll(machines, { timeout: 30_000 }).toMatchObject([{ t3: { state: 'connected' } }])
  return (await machines())[0]?.machineId ?? expect.fail()
}
