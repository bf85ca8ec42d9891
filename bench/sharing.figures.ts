import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { api } from '@varlo/backend/api'
import { teamWithBridge } from '@varlo/bridge/testing/teamWithBridge'
import { buildSync } from 'esbuild'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { startCua, viewerAt } from '../stand-ins/cua/testing'
import { percentile, report, timeEach } from './figures'

const FRAMES = 400
const FRAME_MB = 0.25
const PATIENTLY = { timeout: 20_000 }

it('a Space through gateway and forward', async () => {
  const cua = startCua()
  const space = await cua.addSpace('direct:a', 'Staging')
  const { ana, machineId } = await teamWithBridge({ env: cua.env })
  const { spaceRef } = space
  // The bridge first has to find it.
  const share = () => ana.mutation(api.spaces.share, { machineId, spaceRef, access: 'watch' })
  const { spaceId } = await vi.waitFor(share, PATIENTLY)
  await vi.waitFor(() => ana.mutation(api.spaces.openView, { spaceId }), PATIENTLY)
  const granted = async () => (await ana.query(api.spaces.myView, { spaceId }))?.urls[0] ?? expect.fail()
  const relayed = await viewerAt(await forwarded(await vi.waitFor(granted, PATIENTLY))).attach()
  const direct = await viewerAt(`${space.url}/viewer/`, space.token).attach()

  const speeds = { direct: [] as number[], relayed: [] as number[] }
  for (let round = 0; round < 5; round++) {
    speeds.direct.push(await megabytesPerSecond(direct))
    speeds.relayed.push(await megabytesPerSecond(relayed))
  }
  const baseline = { name: 'directly', value: percentile(speeds.direct, 50) }
  const value = percentile(speeds.relayed, 50)
  report({
    name: "A Space's video through gateway and forward",
    value,
    unit: 'MB/s',
    atLeast: baseline.value / 2,
    baseline,
  })

  const roundTrip = async (socket: WebSocket) => percentile(await timeEach(300, () => askFor(socket, 0)), 50)
  const directMs = { name: 'directly, in all', value: await roundTrip(direct) }
  const addedMs = (await roundTrip(relayed)) - directMs.value
  report({ name: 'What they add to a round trip, median', value: addedMs, unit: 'ms', atMost: 5, baseline: directMs })
})

/** In a process of its own, as in the app. */
async function forwarded(address: string): Promise<string> {
  const contents = `import { forwardSpaceView } from '../apps/desktop/src/main/spaces/forward'
    forwardSpaceView(process.argv[1]).then(({ url }) => console.log(url))`
  const built = buildSync({
    stdin: { contents, resolveDir: import.meta.dirname },
    bundle: true,
    platform: 'node',
    write: false,
  })
  const child = spawn(process.execPath, ['-e', built.outputFiles[0]?.text ?? '', address])
  onTestFinished(() => void child.kill())
  return String(await once(child.stdout, 'data')).trim()
}

async function megabytesPerSecond(socket: WebSocket): Promise<number> {
  const [ms = 0] = await timeEach(1, () => askFor(socket, FRAMES))
  return (FRAMES * FRAME_MB) / (ms / 1000)
}

/** A text follows the last frame. */
function askFor(socket: WebSocket, videoFrames: number): Promise<void> {
  socket.send(JSON.stringify({ videoFrames }))
  return new Promise((resolve) => {
    socket.on('message', function take(_data, isBinary) {
      if (isBinary) return
      socket.off('message', take)
      resolve()
    })
  })
}
