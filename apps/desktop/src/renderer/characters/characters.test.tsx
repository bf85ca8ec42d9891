// @vitest-environment jsdom
import { act, cleanup, render } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { playCue } from '../lib/signals/sound'
import { BODIES } from './bodies'
import { CharacterView } from './CharacterView'
import { bodyKey } from './looks'
import { VellMascot } from './VellMascot'
import { Char } from './vell-rig'

const QUILL = { body: 'scribe', color: 'lilac', accessory: 'deploy' }

beforeEach(() => {
  vi.useFakeTimers()
})

afterEach(() => {
  cleanup()
  pass(100)
  vi.useRealTimers()
})

const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
const toolOpacity = (tool: string) => document.querySelector(`[data-tool="${tool}"]`)?.getAttribute('opacity')

function theRig(): Char {
  const [rig, ...others] = Char.all
  if (!rig || others.length > 0) throw new Error(`There are ${Char.all.size} rigs.`)
  return rig
}

it('a character brings out its tool to work, soon rests with it, puts it away, and then asks for no more frames', () => {
  const view = render(<CharacterView character={QUILL} label="Quill" still />)
  const rig = theRig()
  expect(vi.getTimerCount()).toBe(0)

  view.rerender(<CharacterView character={QUILL} label="Quill" state="working" still />)
  pass(50)
  expect(Number(toolOpacity('deploy'))).toBeLessThan(0.5)
  pass(3000)
  expect(toolOpacity('deploy')).toBe('1')
  expect(vi.getTimerCount()).toBe(1)
  pass(4000)
  expect([toolOpacity('deploy'), vi.getTimerCount()]).toEqual(['1', 0])

  view.rerender(<CharacterView character={QUILL} label="Quill" state="done" still />)
  pass(1400)
  expect(toolOpacity('deploy')).toBe('0')
  expect(vi.getTimerCount()).toBe(0)
  expect(theRig()).toBe(rig)
})

it('a new look replaces the rig, and a view that goes leaves nothing running', () => {
  const view = render(<CharacterView character={QUILL} label="Quill" lively />)
  const first = theRig()
  view.rerender(<CharacterView label="Quill" state="failed" lively />)
  expect(theRig()).not.toBe(first)
  expect(theRig().state).toBe('blocked')
  expect(toolOpacity('notetaker')).toBe('1')
  expect(view.container.querySelectorAll('svg')).toHaveLength(1)

  pass(1000)
  view.unmount()
  expect([Char.all.size, vi.getTimerCount()]).toEqual([0, 0])
})

it("the mascot holds the last cue's mood for a moment, and hops when that is the mood it has", () => {
  render(<VellMascot still />)
  act(() => playCue('needs'))
  expect(theRig().state).toBe('waiting')
  pass(1000)
  act(() => playCue('wheel'))
  pass(2500)
  expect(theRig().state).toBe('working')
  pass(1500)
  expect([theRig().state, theRig().isResting]).toEqual(['idle', true])

  act(() => playCue('message'))
  pass(100)
  expect(theRig().cur.y).toBeLessThan(-1)
})

it.each([
  ['a named colour', { body: 'deploy', color: 'teal' }, { w: 86, c1: '#86D0C4' }],
  ['two tones of its own', { body: 'deploy', color: '#111111,#222222' }, { c1: '#111111', c2: '#222222' }],
  ['an unknown body and colour', { body: 'constructor', color: '#111111,' }, { w: 120, c1: '#B5CBA3' }],
  ["the mascot's body, without its antenna", { body: 'vell', color: 'pink' }, { w: 128, antenna: 0 }],
])('a look can have %s', (_what, look, expected) => {
  expect(BODIES[bodyKey(look) ?? '']).toMatchObject(expected)
})
