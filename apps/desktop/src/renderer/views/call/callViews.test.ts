import { expect, it } from 'vitest'
import type { CallTile } from '../../lib/call/tiles'
import type { CallParticipant, Channel, LiveCall } from '../../lib/room/records'
import { stageTiles, withinLimit } from './stage/stageTiles'
import { listedRooms, shownRooms } from './voiceRules'

it('the folded voice list has the calls first, then up to five rooms, and the open one', () => {
  const room = (name: string, kind = 'channel') => ({ channelId: name, name, kind }) as Channel
  const channels = [room('Ben', 'direct'), room('Cy', 'direct'), ...[...'abcdefgh'].map((name) => room(name))]
  const rooms = listedRooms(channels, [{ channelId: 'Cy' }, { channelId: 'g' }] as LiveCall[])
  expect(shownRooms(rooms, ['f']).map(({ name }) => name)).toEqual(['g', 'Cy', 'a', 'b', 'c', 'f'])
})

it('the stage has the newest live camera of a listed member, every screen, and no pin on what floats', () => {
  const tiles = [
    { identity: 'ana', join: 'ana.1', screen: {} },
    { identity: 'ana', join: 'ana.2', camera: {} },
    { identity: 'ana', join: 'ana.3', camera: {} },
    { identity: 'ana', join: 'ana.4', camera: {}, isLost: true },
    { identity: 'unlisted', join: 'unlisted.1', camera: {}, screen: {} },
  ] as CallTile[]
  expect(
    stageTiles(tiles, [{ memberId: 'ana' } as CallParticipant], { pinned: 'screen:ana.1', popped: 'ana.1' }),
  ).toMatchObject({
    cameras: [{ tile: { join: 'ana.3' } }],
    screens: [{ key: 'screen:unlisted.1' }],
    floating: { key: 'screen:ana.1' },
    pinnedScreen: undefined,
  })
})

it.each([
  [12, 12, 0],
  [13, 11, 2],
])('of %i cameras %i show, and %i are counted', (count, ...expected) => {
  const { shown, leftOut } = withinLimit(Array.from({ length: count }))
  expect([shown.length, leftOut.length]).toEqual(expected)
})
