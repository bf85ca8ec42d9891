import type { Id } from '@varlo/backend/dataModel'
import { makeTeam, type TestMember } from '@varlo/backend/testing'
import type { HostCaller, TestHost } from '@varlo/room-host/testing'
import type { Locator, Page } from 'playwright-core'
import type { ComputerOptions } from './computer'
import { openApp, openHost } from './openApp'
import type { TestApp } from './testApp'

/** Calls the room as this person, without `teamId`. */
export type Teammate = TestMember<HostCaller>

export type TeammateInWindow = Teammate & { app: TestApp; readonly page: Page }

interface TeamOptions<Other extends string> extends Omit<ComputerOptions, 'host'> {
  /** Further members, who get a client but no window: each window costs seconds. */
  others?: Other[]
}

type OpenTeam<Name extends string, Other extends string> = { host: TestHost; teamId: Id<'teams'> } & Record<
  Lowercase<Name>,
  TeammateInWindow
> &
  Record<Lowercase<Other>, Teammate>

/** A room with the team "Tidewater", whose first member is its admin, and for each a window that shows it. */
export async function openTeam<Name extends string, Other extends string = never>(
  names: [Name, ...Name[]],
  { others = [], ...computer }: TeamOptions<Other> = {},
): Promise<OpenTeam<Name, Other>> {
  const host = await openHost()
  const { teamId, ...people } = await makeTeam<string, HostCaller>(host, [...names, ...others])

  const inWindows = Object.values(people).filter(({ name }) => names.some((given) => given === name))
  await Promise.all(
    inWindows.map(async (member) => {
      const app = await openApp({ ...computer, host })
      // As if it had been unlinked: else each window would add a machine to the team, which without a bridge is offline.
      if (!computer.bridge) await app.page.evaluate((id) => localStorage.setItem('varlo.linkedTeam', id), teamId)
      await app.signIn({ name: member.name, email: member.email })
      await inShell(app.page)
      // The page is a new one after a restart.
      Object.defineProperties(member, { app: { value: app }, page: { get: () => app.page } })
    }),
  )
  return { ...people, host, teamId } as OpenTeam<Name, Other>
}

export async function openSettings(page: Page, section: string): Promise<Locator> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: section, exact: true }).click()
  await settings.getByRole('heading', { name: section, exact: true, level: 1 }).waitFor()
  return settings
}

/** Waits until the window shows that team. */
export function inShell(page: Page, teamName = 'Tidewater'): Promise<void> {
  return page.getByRole('button', { name: teamName, exact: true }).waitFor()
}
