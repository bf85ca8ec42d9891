// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { enterLatched, latchEnter } from './enterKey'

const key = (type: string, key: string) => document.body.dispatchEvent(new KeyboardEvent(type, { key }))

it.each([
  ['it is let go', () => key('keyup', 'Enter')],
  ['the window loses the focus', () => window.dispatchEvent(new Event('blur'))],
])('an Enter that has picked something is held back until %s', (_when, release) => {
  key('keydown', 'Enter')
  latchEnter()
  key('keyup', 'Shift')
  expect(enterLatched()).toBe(true)
  release()
  expect(enterLatched()).toBe(false)
})

it('a pick with another key holds back no Enter', () => {
  key('keydown', 'Tab')
  latchEnter()
  key('keydown', 'Enter')
  expect(enterLatched()).toBe(false)
})
