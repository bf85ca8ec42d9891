import { once } from 'node:events'
import { createServer } from 'node:net'
import { socketPathFor } from '@varlo/bridge/platform'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { readT3Threads, shareT3Threads } from './t3Threads'

afterEach(() => void vi.unstubAllEnvs())

async function bridgeThatSays(text: string | undefined): Promise<void> {
  const home = temporaryFolder()
  vi.stubEnv('VARLO_BRIDGE_HOME', home)
  if (text === undefined) return
  const server = createServer((socket) => socket.on('error', () => {}).once('data', () => socket.end(text)))
  onTestFinished(() => void server.close())
  await once(server.listen(socketPathFor(home)), 'listening')
}

it.each([
  ['a list of another kind', '{"result":[]}\n', 'The bridge answered without a list.'],
  ['no JSON', 'hello\n', "The bridge's answer couldn't be read."],
  ['half a line', '{"res', 'The bridge closed the request.'],
  ['without end', 'x'.repeat(9_000_000), "The bridge's answer was too large."],
  ['as an older release', '{"error":"Unknown local bridge command"}\n', expect.stringContaining('This bridge version')],
])('a bridge that answers %s never reads as having nothing to share', async (_how, text, error) => {
  await bridgeThatSays(text)
  expect(await readT3Threads()).toEqual({ state: 'unavailable', error })
})

it('reads a list field by field', async () => {
  const threads = [
    { id: 'a', title: ' \n', project: '\x00', state: 'idle', updatedAt: 'lately', fromZozu: true, secret: 'x' },
    { id: 'with space', state: 'idle' },
    { id: 'b', state: 'asleep' },
  ]
  await bridgeThatSays(
    `${JSON.stringify({ result: { state: 'ready', revision: -1, otherEnvironment: 0, threads } })}\n`,
  )
  const row = { id: 'a', title: 'Untitled thread', project: 'No repo', state: 'idle', shared: true, fromZozu: true }
  expect(await readT3Threads()).toEqual({ state: 'ready', machineId: null, revision: 0, threads: [row], missing: [] })
})

it('says so when no bridge runs', async () => {
  await bridgeThatSays(undefined)
  expect(await readT3Threads()).toEqual({ state: 'bridge_off' })
  const request = { machineId: 'm', environmentId: 'e', revision: 0, threads: [] }
  await expect(shareT3Threads(request)).rejects.toThrow("The bridge isn't running on this computer. Nothing changed.")
})
