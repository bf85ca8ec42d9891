// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { textAfterSending } from './unsentWords'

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

it('keeps what was typed while a message was on its way', () => {
  expect(['Hi', 'Hi and more', 'Other'].map((text) => textAfterSending(text, 'Hi'))).toEqual(['', 'and more', 'Other'])
})
