// @vitest-environment jsdom
import type { Id } from '@varlo/backend/dataModel'
import { expect, it, vi } from 'vitest'

const BOX = ['ana' as Id<'members'>, 'general' as Id<'channels'>] as const
const draftOf = (body: string) => ({ body, picks: [], format: 'markdown' as const, refs: [], alsoSend: false })

async function nextWindow() {
  vi.resetModules()
  const { openUnsavedTexts } = await import('../../lib/preferences/unsavedTexts')
  await openUnsavedTexts()
  const { boxFor } = await import('./drafts')
  return boxFor(...BOX)
}

it('gives back what got no answer before the window closed, under its key and ahead of what was being written', async () => {
  const first = await nextWindow()
  const sent = { ...draftOf('one'), sentAs: { key: 'a', content: 'one' } }
  const answerTwo = first.send(draftOf('two'))
  first.send(sent)
  answerTwo(true)
  const second = await nextWindow()
  expect(second.draft.read()).toEqual(sent)

  const refuse = second.send(sent)
  second.draft.write(draftOf('three'))
  const third = await nextWindow()
  refuse(false)
  expect([third, second].map(({ draft }) => draft.read())).toEqual([draftOf('one\nthree'), draftOf('one\nthree')])
  third.draft.write(draftOf(''))
  expect((await nextWindow()).draft.read()).toEqual(draftOf(''))
  expect(localStorage.length).toBe(0)
})
