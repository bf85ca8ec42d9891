import { spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { withFileLock, withFileLocks } from './fileLocks'
import { replaceFile } from './replaceFile'

let folder: string
let file: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varlo-files-'))
  file = join(folder, 'file')
})
afterEach(() => rm(folder, { recursive: true }))

const endedPid = () => spawnSync(process.execPath, ['-e', '0']).pid

describe('replacing a file', () => {
  it('makes its folder and sets the mode whatever the creation mask', async () => {
    const path = join(folder, 'new', 'file')
    await replaceFile(path, 'text', 0o666)
    expect(await readFile(path, 'utf8')).toBe('text')
    expect((await stat(path)).mode & 0o777).toBe(0o666)
  })

  it('leaves no temporary file when it fails', async () => {
    await mkdir(file)
    await expect(replaceFile(file, 'text')).rejects.toThrow()
    expect(await readdir(folder)).toEqual(['file'])
  })
})

describe('a file lock', () => {
  it('lets one at a time in, also when all of them find the same abandoned lock', async () => {
    await writeFile(file, '0')
    await writeFile(`${file}.varlo-lock`, `${endedPid()} gone`)
    const countUp = async () => writeFile(file, String(Number(await readFile(file, 'utf8')) + 1))
    await Promise.all(Array.from({ length: 8 }, () => withFileLock(file, countUp)))
    expect(await readFile(file, 'utf8')).toBe('8')
    expect(await readdir(folder)).toEqual(['file'])
  })

  it.each([
    ['a running process', `${process.pid} other`],
    ['no process yet', ''],
    ['something unreadable', '-1 other'],
  ])('naming %s is waited for until it is stale', async (_who, holder) => {
    const lock = `${file}.varlo-lock`
    await writeFile(lock, holder)
    const take = () => withFileLock(file, async () => 'in', { waitMs: 20 })
    await expect(take()).rejects.toThrow(`${file} stayed locked by another varlo process (${lock}).`)
    const longAgo = new Date(Date.now() - 31_000)
    await utimes(lock, longAgo, longAgo)
    expect(await take()).toBe('in')
  })

  it('is let go after a failure, but not once another has taken it over', async () => {
    await expect(withFileLock(file, () => Promise.reject(new Error('mine')))).rejects.toThrow('mine')
    await withFileLock(file, () => writeFile(`${file}.varlo-lock`, 'other'), { waitMs: 0 })
    expect(await readFile(`${file}.varlo-lock`, 'utf8')).toBe('other')
  })

  it('on several files never deadlocks, whatever their order and however often one is named', async () => {
    const other = join(folder, 'other')
    const held = await Promise.all([
      withFileLocks([file, other, file], () => readdir(folder)),
      withFileLocks([other, file], () => readdir(folder)),
    ])
    expect(held).toEqual(Array(2).fill(['file.varlo-lock', 'other.varlo-lock']))
  })
})
