// @vitest-environment jsdom
import type { Id } from '@varlo/backend/dataModel'
import { beforeEach, expect, it, vi } from 'vitest'

const BOX = ['ana' as Id<'members'>, 'general' as Id<'channels'>] as const
const draftOf = (body: string) => ({ body, picks: [], format: 'markdown' as const, refs: [], alsoSend: false })

async function nextWindow() {
  vi.resetModules()
  const { openUnsavedTexts } = await import('../../lib/preferences/unsavedTexts')
  await openUnsavedTexts()
  const { boxFor } = await import('./drafts')
  return boxFor(...BOX)
}

beforeEach(() => void vi.useFakeTimers())

it('gives back what got no answer before the window closed, under its key and ahead of what was being written', async () => {
  const first = await nextWindow()
  const sent = { ...draftOf('one'), sentAs: { key: 'a', content: 'one' } }
  const forgetTwo = first.awaitAnswer(draftOf('two'))
  first.awaitAnswer(sent)
  vi.advanceTimersByTime(1000)
  forgetTwo()
  const second = await nextWindow()
  expect(second.draft.read()).toEqual(sent)

  second.awaitAnswer(sent)
  second.draft.write(draftOf('three'))
  vi.advanceTimersByTime(1000)
  const third = await nextWindow()
  expect(third.draft.read()).toEqual(draftOf('one\nthree'))
  third.draft.write(draftOf(''))
  expect((await nextWindow()).draft.read()).toEqual(draftOf(''))
  expect(localStorage.length).toBe(0)
})
