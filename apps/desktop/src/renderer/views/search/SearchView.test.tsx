// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { type Filters, NO_FILTERS, searchSpec } from './filters'
import { SearchPages } from './SearchPages'

const room = withTeam()

it('adds a page at a time, and starts from the first when the search changes', async () => {
  const { teamId } = room.team
  const channelId = await room.client.mutation(api.channels.create, { teamId, name: 'ferry' })
  for (let count = 0; count < 21; count++) {
    await room.client.mutation(api.messages.post, { teamId, channelId, body: `Sailing ${count}` })
  }
  const results = (query: string, sort?: 'newest') => (
    <InTeam>
      <SearchPages spec={{ query, sort }} onOpen={() => {}} />
    </InTeam>
  )

  const { rerender } = render(results('sail'))
  fireEvent.click(await screen.findByRole('button', { name: 'More results' }, PATIENCE))
  await screen.findByText('21 results shown. No more results.', {}, PATIENCE)
  screen.getByRole('button', { name: 'End of results' })
  rerender(results('sail', 'newest'))
  await screen.findByText('20 results shown, newest first', {}, PATIENCE)
  rerender(results('harbour'))
  await screen.findByText('No messages match "harbour".', { selector: '.empty p' }, PATIENCE)
})

it.each<[string, Partial<Filters>, object]>([
  ['nothing without filters', {}, {}],
  [
    'the whole last day',
    { when: 'custom', to: '2025-03-31' },
    { to: new Date(2025, 2, 31, 23, 59, 59, 999).getTime() },
  ],
  ['the whole first day', { when: 'custom', from: '2025-03-01' }, { from: new Date(2025, 2, 1).getTime() }],
  [
    'no dates that are left from an earlier choice',
    { when: 'week', since: 5, from: '2025-03-01', to: '2025-03-31' },
    { from: 5 },
  ],
])('narrows by %s', (_name, filters, bounds) => {
  expect(searchSpec('ferry', 'relevance', { ...NO_FILTERS, ...filters })).toEqual({ query: 'ferry', ...bounds })
})
