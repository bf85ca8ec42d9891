import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { linkSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from '../testing/temporaryFolder'
import { bridgeRunning, isForeignSocket, localRequest } from './localClient'
import { LocalRequestError } from './localErrors'
import { type LocalHandler, LocalSocket, REQUEST_BYTES_MAX } from './localSocket'

const FAILED = '{"error":"Local bridge command failed"}\n'

async function listen(handlers: Record<string, LocalHandler> = {}, path = join(temporaryFolder(), 's')) {
  const socket = new LocalSocket(path, handlers)
  onTestFinished(() => socket.close())
  await socket.start()
  return path
}

async function answerTo(path: string, text: string): Promise<string> {
  const socket = connect(path).on('error', () => {})
  let answer = ''
  socket.on('data', (data) => {
    answer += data
  })
  socket.write(text)
  await new Promise((resolve) => socket.on('close', resolve))
  return answer
}

const probeOf = (bytes: number) => `${'{"type":"probe"}'.padEnd(bytes - 1)}\n`

it.each([
  ['a line of the greatest length', probeOf(REQUEST_BYTES_MAX), '{"result":{}}\n'],
  ['one byte more', probeOf(REQUEST_BYTES_MAX + 1), ''],
  ['two lines', '{"type":"probe"}\n{"type":"probe"}\n', '{"result":{}}\n'],
  ['no JSON', 'nope\n', ''],
  ['no object', 'null\n', FAILED],
  ['an unknown type', '{"type":"constructor"}\n', FAILED],
])('answers %s', async (_case, text, answer) => {
  expect(await answerTo(await listen(), text)).toBe(answer)
})

it('passes on only the failures that are worded for the person', async () => {
  const path = await listen({
    echo: ({ text }) => ({ text }),
    refuse: () => Promise.reject(new LocalRequestError('Not now.')),
    crash: () => Promise.reject(new Error('token abc leaked')),
  })
  expect(await localRequest(path, { type: 'echo', text: 'ü'.repeat(100_000) })).toEqual({ text: 'ü'.repeat(100_000) })
  await expect(localRequest(path, { type: 'refuse' })).rejects.toThrow('Not now.')
  await expect(localRequest(path, { type: 'crash' })).rejects.toThrow('Local bridge command failed')
})

it('tells a waiting handler that its caller has gone', async () => {
  const signals: AbortSignal[] = []
  const path = await listen({ wait: (_request, { signal }) => signals.push(signal) && once(signal, 'abort') })
  await expect(localRequest(path, { type: 'wait' }, { timeoutMs: 100 })).rejects.toThrow(
    'Local bridge request timed out',
  )
  await expect.poll(() => signals[0]?.aborted).toBe(true)
})

it("takes over a dead bridge's socket, but neither a live one nor another file", async () => {
  const path = join(temporaryFolder(), 's')
  const crash = 'require("net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))'
  spawnSync(process.execPath, ['-e', crash, path])
  expect([statSync(path).isSocket(), await bridgeRunning(path)]).toEqual([true, false])
  await listen({}, path)
  await expect(listen({}, path)).rejects.toThrow('A bridge is already running')
  expect([statSync(path).mode & 0o777, await bridgeRunning(path)]).toEqual([0o600, true])

  writeFileSync(`${path}2`, '')
  await expect(listen({}, `${path}2`)).rejects.toThrow('Bridge socket path is occupied')
})

it('lets one of several bridges start that find the same dead socket', async () => {
  const folder = temporaryFolder()
  const dead = join(folder, 'dead')
  const crash = 'require("net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))'
  spawnSync(process.execPath, ['-e', crash, dead])
  for (let round = 0; round < 50; round++) {
    const path = join(folder, `${round}`)
    linkSync(dead, path)
    const starts = await Promise.allSettled(
      [0, 1, 2].map((late) => sleep(late * (round / 25)).then(() => listen({}, path))),
    )
    expect(starts.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected', 'rejected'])
  }
})

it.each(['bridge', 'app'])(
  "does not take another user's socket in the shared folder for the %s, unless we are root",
  async (listener) => {
    const shared = await listen({}, join(temporaryFolder(), `varlo-${listener}-0123456789ab.sock`))
    const owner = statSync(shared).uid
    expect([owner, owner + 1, 0].map((uid) => isForeignSocket(shared, uid))).toEqual([false, true, false])
    expect(isForeignSocket(await listen(), owner + 1)).toBe(false)
  },
)
