// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { createStore } from '../react/store'
import { keepUntilTaken, type Words } from './unsentWords'

async function nextWindow() {
  vi.resetModules()
  const { openUnsavedTexts } = await import('../preferences/unsavedTexts')
  await openUnsavedTexts()
  const { keyToSend, unsentWords } = await import('./unsentWords')
  const unsent = unsentWords('ana', 'run r')
  return { unsent, keyFor: (...storageIds: string[]) => keyToSend(unsent, 'yes', storageIds.map(asFile)) }
}

const asFile = (storageId: string) => ({ storageId })

it('reads the words that an earlier build kept, and sends them under one key until they are typed anew', async () => {
  localStorage.setItem('ana varlo.unsent.run r', '"yes"')
  const first = await nextWindow()
  expect(first.unsent.read()).toEqual({ text: 'yes' })
  const key = first.keyFor('photo')

  const { unsent, keyFor } = await nextWindow()
  expect([unsent.read().text, keyFor()]).toEqual(['yes', key])
  expect(keyFor('another photo')).not.toBe(key)
  const last = keyFor()
  unsent.write({ text: 'yes' })
  expect(keyFor()).not.toBe(last)
})

it.each([
  ['nothing', [], ''],
  ['what was typed behind it', ['Hi and more'], 'and more'],
  ['other words', ['Other'], 'Other'],
  ['all that was typed anew', ['H', 'Hi and more'], 'Hi and more'],
])('leaves in the box, once a message has arrived, %s', async (_what, typed, left) => {
  const unsent = createStore<Words>({ text: 'Hi' })
  await keepUntilTaken(unsent, 'Hi', async () => {
    for (const text of typed) unsent.write({ text })
    return true
  })
  expect(unsent.read().text).toBe(left)
})
