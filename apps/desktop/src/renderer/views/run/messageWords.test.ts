import { expect, it } from 'vitest'
import { statusText } from './messageWords'

const outside = (place: string) =>
  `Not delivered: this run is visible outside ${place}, so it can't hear messages from there.`

it.each([
  [{ status: 'delivered', how: 'next_turn' }, 'Reached it at its next turn'],
  [{ status: 'failed', error: 'newer_than_this_window' }, "Couldn't reach it"],
  [{ status: 'failed', error: 'visible_outside', place: 'a thread in #launch' }, outside('#launch')],
  [{ status: 'failed', error: 'visible_outside', place: 'a direct message' }, outside('that direct message')],
  [{ status: 'failed', error: 'visible_outside' }, outside('where this was posted')],
])('says how a message fared: %j', (message, text) => {
  expect(statusText(message)).toBe(text)
})
