// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { UnsavedTexts } from './unsavedTexts'

it('keeps unsaved texts to the person who wrote them, with those of earlier builds', () => {
  localStorage.setItem('draft', 'old')
  const texts = new UnsavedTexts(new Map())
  const [ana, ben] = [texts.of('ana'), texts.of('ben')]
  expect(ana.read('draft')).toBe('old')
  ana.write('draft', 'new')
  expect([ana.read('draft'), ben.read('draft')]).toEqual(['new', undefined])
  ben.remove('draft')
  expect(new UnsavedTexts(new Map()).of('ana').read('draft')).toBe('new')
  ana.remove('draft')
  expect([ana.read('draft'), localStorage.length]).toEqual([undefined, 0])
})
