import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '../testing/temporaryFolder'
import { bridgeHome, DEFAULT_LIMITS, forgetPairing, loadConfig, updateConfig, withConfigLock } from './index'

const set = (fields: object) => (config: object) => void Object.assign(config, fields)

it('finds the home', () => {
  expect(bridgeHome({ VARLO_BRIDGE_HOME: '' }, 'linux')).toMatch(/\/\.varlo-zozu$/)
  expect(bridgeHome({ VARLO_BRIDGE_HOME: 'here' })).toBe(resolve('here'))
  expect(bridgeHome({ LOCALAPPDATA: 'C:\\Local' }, 'win32')).toBe('C:\\Local\\Varlo Roda\\bridge')
})

describe('bridge.json', () => {
  it('is private, and keeps all but the pairing when that is forgotten', async () => {
    const home = join(temporaryFolder(), 'home')
    expect(await loadConfig(home)).toEqual({ limits: DEFAULT_LIMITS })
    await updateConfig(home, set({ url: 'u', token: 't', belongsTo: null, afterSeq: 4, t3: { token: 'x' } }))
    await updateConfig(home, forgetPairing)
    expect(await loadConfig(home)).toEqual({ url: 'u', limits: DEFAULT_LIMITS, t3: { token: 'x' } })
    expect(readdirSync(home)).toEqual(['bridge.json'])
    expect([home, join(home, 'bridge.json')].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
  })

  it('takes nothing from a bridge of an earlier pairing', async () => {
    const home = temporaryFolder()
    await updateConfig(home, set({ token: 'new', afterSeq: 0 }))
    expect(await updateConfig(home, set({ afterSeq: 9 }), { token: 'old' })).toBe(false)
    expect((await loadConfig(home)).afterSeq).toBe(0)
  })

  it.each([{ slots: 1.5 }, { slots: -1 }, { slots: '2' }, { longestProfileMs: 0 }, { mostOpenAccess: 'all' }])(
    'is neither saved nor loaded with the limit %j',
    async (fault) => {
      const home = temporaryFolder()
      const limits = { ...DEFAULT_LIMITS, ...fault }
      await expect(updateConfig(home, set({ limits }))).rejects.toThrow('Invalid local limits')
      writeFileSync(join(home, 'bridge.json'), JSON.stringify({ limits }))
      await expect(loadConfig(home)).rejects.toThrow('Invalid local limits')
    },
  )
})

describe('its lock', () => {
  const deadPid = spawnSync('true').pid

  it('loses no update among many writers that all find a dead holder and a dead breaker', async () => {
    const home = temporaryFolder()
    const dead = JSON.stringify({ pid: deadPid, nonce: 'n', at: Date.now() })
    for (const name of ['bridge.json.lock', 'bridge.json.lock.break']) writeFileSync(join(home, name), dead)
    await Promise.all(Array.from({ length: 10 }, (_, index) => updateConfig(home, set({ [`writer${index}`]: true }))))
    expect(Object.keys(await loadConfig(home)).filter((name) => name.startsWith('writer'))).toHaveLength(10)
  })

  it.each([
    ['a live holder', { pid: process.pid, nonce: 'n' }, `${process.pid}`],
    ['a holder that has written nothing', undefined, 'unknown'],
  ])('waits for %s, but only 30 seconds', async (_who, holder, named) => {
    const home = temporaryFolder()
    const lock = join(home, 'bridge.json.lock')
    const takenAgo = (ms: number) => {
      const at = Date.now() - ms
      writeFileSync(lock, holder ? JSON.stringify({ ...holder, at }) : '')
      utimesSync(lock, at / 1000, at / 1000)
    }
    takenAgo(0)
    await expect(updateConfig(home, set({}), { waitMs: 50 })).rejects.toThrow(`locked by process ${named}. If no`)
    takenAgo(31_000)
    expect(await updateConfig(home, set({}), { waitMs: 50 })).toBe(true)
  })

  it('is left to whoever has taken it over', async () => {
    const home = temporaryFolder()
    const lock = join(home, 'bridge.json.lock')
    const other = JSON.stringify({ pid: process.pid, nonce: 'other', at: Date.now() })
    await withConfigLock(home, async () => writeFileSync(lock, other))
    expect(readFileSync(lock, 'utf8')).toBe(other)
  })
})
