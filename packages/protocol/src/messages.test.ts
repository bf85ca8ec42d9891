import { describe, expect, expectTypeOf, it } from 'vitest'
import {
  type Access,
  attachmentContentType,
  clampTerminalSize,
  isBridgeMessage,
  isZozuMessage,
  type Received,
  readZozuMessage,
  type ZozuMessageOf,
} from './index'

const output = { v: 1, type: 'terminal_output', terminalId: 't', seq: 1, data: 'hi 😀' }
const waiting = { v: 1, type: 'run_state_changed', source: { kind: 'terminal', terminalId: 't' }, state: 'waiting' }

describe('the room reads a bridge message', () => {
  it.each([
    ['that fits', output, true],
    ['with a nested record', { ...waiting, prompt: { kind: 'question', text: 'Which?' } }, true],
    ['but not without a required field', { ...output, seq: undefined }, false],
    ['nor with an unlisted field', { ...output, colour: 'red' }, false],
    ['nor with one inside a record', { ...waiting, prompt: { kind: 'question', text: '', toString: 1 } }, false],
    ['nor with null for an optional field', { ...waiting, prompt: null }, false],
    ['nor with a value of the wrong type', { ...output, seq: '1' }, false],
    ['nor with half a character', { ...output, data: '\ud83d' }, false],
    ['nor of an unknown type', { v: 1, type: 'terminal_sang' }, false],
    ['nor of another version', { ...output, v: 2 }, false],
  ])('%s', (_case, message, expected) => {
    expect(isBridgeMessage(message)).toBe(expected)
  })
})

describe('the bridge reads a room message', () => {
  const change = { v: 1, type: 'change_access', terminalId: 't', access: 'drive' }

  it('past fields and types that it does not know', () => {
    expect(readZozuMessage({ ...change, newer: true })).toMatchObject(change)
    expect(readZozuMessage({ v: 1, type: 'newer' })).toBeUndefined()
  })

  it('and leaves a level off the scale to its handler, though the room would never queue it', () => {
    const offScale = { ...change, access: 'everything' }
    expect(readZozuMessage(offScale)).toEqual(offScale)
    expect([isZozuMessage(change), isZozuMessage(offScale)]).toEqual([true, false])
    expectTypeOf<Received<'change_access'>['access']>().toEqualTypeOf<string>()
    expectTypeOf<ZozuMessageOf<'start_thread'>['access']>().toEqualTypeOf<Access | undefined>()
  })

  it('but refuses another version and a missing field', () => {
    expect(() => readZozuMessage({ ...change, v: 2 })).toThrow('Unsupported bridge protocol version')
    expect(() => readZozuMessage({ v: 1, type: 'stop_terminal' })).toThrow('Invalid stop_terminal message')
  })
})

it.each([
  ['Photo.JPG', 'image/jpeg'],
  ['.png', 'image/png'],
  ['archive.tar.gz', 'application/octet-stream'],
  ['png', 'application/octet-stream'],
  ['a.constructor', 'application/octet-stream'],
])('a file named %s is uploaded as %s', (name, type) => {
  expect(attachmentContentType(name)).toBe(type)
})

it('keeps a terminal size whole and within bounds', () => {
  expect(clampTerminalSize({ cols: 1000, rows: 2 })).toEqual({ cols: 500, rows: 5 })
  expect(clampTerminalSize({ cols: 80.6, rows: 24.4 })).toEqual({ cols: 81, rows: 24 })
  expect(clampTerminalSize({ cols: Number.NaN, rows: 24 })).toBeUndefined()
})
