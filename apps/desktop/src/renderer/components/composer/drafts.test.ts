// @vitest-environment jsdom
import type { Id } from '@varlo/backend/dataModel'
import { beforeEach, expect, it, vi } from 'vitest'

const BOX = ['ana' as Id<'members'>, 'general' as Id<'channels'>] as const
const draftOf = (body: string) => ({ body, picks: [], format: 'markdown' as const, refs: [], alsoSend: false })

async function nextWindow() {
  vi.resetModules()
  const { boxFor } = await import('./drafts')
  return boxFor(...BOX)
}

beforeEach(() => void vi.useFakeTimers())

it('gives back what got no answer before the window closed, until the person goes on with it', async () => {
  const first = await nextWindow()
  const [, forgetTwo] = ['one', 'two', 'three'].map((body) => first.awaitAnswer(draftOf(body)))
  vi.advanceTimersByTime(1000)
  forgetTwo?.()

  await nextWindow()
  const second = await nextWindow()
  expect(second.draft.read()).toEqual(draftOf('one\nthree'))
  second.draft.write(draftOf(''))
  expect((await nextWindow()).draft.read()).toEqual(draftOf(''))
})
