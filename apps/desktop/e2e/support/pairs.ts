import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { Locator, Page } from 'playwright-core'
import type { Teammate } from './openTeam'

export type PairPerson = Pick<Teammate, 'mutation' | 'query'>

export async function pairWith(starter: PairPerson, other: PairPerson): Promise<Id<'pairs'>> {
  const { pairId } = await starter.mutation(api.pairs.create, {})
  const { code } = await starter.mutation(api.pairs.code, { pairId })
  await other.mutation(api.pairs.join, { code })
  return pairId
}

export function pairMessages(page: Page): Locator {
  return page.getByRole('region', { name: 'Messages' })
}

export function pairBox(page: Page): Locator {
  return page.getByRole('textbox', { name: 'Message the Pair' })
}
