import { mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../testing/temporaryFolder'
import { Cursor } from './cursor'

const save = vi.fn(async () => {})

it('is found again after a kill, but by no other pairing, and the larger of both numbers holds', () => {
  const path = join(temporaryFolder(), 'cursor')
  const first = new Cursor({ path, token: 'a', saved: 7, save })
  expect([first.seq, first.move(12), first.move(1234)]).toEqual([7, true, true])
  const startsAt = (token: string, saved: number) => new Cursor({ path, token, saved, save }).seq
  expect([startsAt('a', 7), startsAt('a', 2000), startsAt('b', 0)]).toEqual([1234, 2000, 0])
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

it('says when its number would be lost, and goes on as soon as it can be kept', async () => {
  const path = join(temporaryFolder(), 'cursor')
  mkdirSync(path)
  const cursor = new Cursor({ path, token: 'a', save })
  expect(cursor.move(1)).toBe(false)
  rmSync(path, { recursive: true })
  expect(cursor.move(2)).toBe(true)
  await cursor.close()
  expect(save).toHaveBeenLastCalledWith(2)
})
