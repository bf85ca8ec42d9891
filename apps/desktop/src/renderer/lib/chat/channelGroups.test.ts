import { expect, it } from 'vitest'
import { channelGroups } from './channelGroups'

it('asks for hundreds of channels in few groups, of which a new channel changes one', () => {
  const ids = Array.from({ length: 301 }, (_, index) => `jd7${(index * 7919).toString(32)}q${index}`)
  const groups = channelGroups(ids.slice(1))
  expect(groups.length).toBeLessThanOrEqual(30)
  expect(groups.flat().sort()).toEqual(ids.slice(1).sort())
  const before = new Set(groups.map(String))
  expect(channelGroups(ids).filter((group) => !before.has(String(group)))).toHaveLength(1)
})
