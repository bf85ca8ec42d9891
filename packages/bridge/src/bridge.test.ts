/*
 * Drives a bridge inside the test process, over a link that records what the bridge sends, so that
 * the order and number of messages to the room can be compared. Incoming messages are handed in
 * through `tell`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { bridgeInProcess, OWNER } from './testing/bridgeInProcess'
import { temporaryFolder } from './testing/temporaryFolder'

it('registers with its cursor and the tools that it finds, and tells of one installed later', async () => {
  // Only intervals are faked; promises and other timers keep running, which the awaits below need.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const bin = temporaryFolder()
  const install = (tool: string) => writeFileSync(join(bin, tool), '', { mode: 0o755 })
  for (const tool of ['tmux', 'hermes']) install(tool)
  // With `bin` as the whole path, tools installed on the real computer don't show up.
  vi.stubEnv('PATH', bin)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { bridge, link } = await bridgeInProcess({ afterSeq: 0 })
  vi.advanceTimersByTime(30_000)
  install('claude')
  vi.advanceTimersByTime(60_000)
  await bridge.outbox.sent()
  // The lengths must match too: 90 seconds pass, yet the tools are told anew just once.
  expect(link.sent).toMatchObject([
    { type: 'register_machine', afterSeq: 0, tools: ['hermes-agent', 'tmux'] },
    { type: 'bridge_features' },
    { type: 'tools_changed', tools: ['claude', 'hermes-agent', 'tmux'] },
  ])
})

it('passes over a message that it does not know, and refuses the start of what it does not have', async () => {
  const { tell, link } = await bridgeInProcess({ adapters: [] })
  await tell('something_newer')
  await tell('share_space', { spaceId: 's', spaceRef: 'local:a', sharedBy: OWNER, access: 'watch' })
  await tell('start_thread', { runId: 'r', harness: 'codex', startedBy: OWNER })
  // The first two messages are the registration and the features. `something_newer` left no
  // answer.
  expect(link.sent.slice(2)).toMatchObject([{ reason: 'spaces_unavailable' }, { reason: 't3_unavailable' }])
  await expect(tell('stop_sharing', { v: 2 })).rejects.toThrow('Unsupported bridge protocol version')
})

it('tells the room of its terminals when it closes, but does not wait on a room that has gone', async () => {
  const { bridge, link, start, ended } = await bridgeInProcess()
  await start('t', 'cat')
  let answer = () => {}
  // From here on the link's answer stays open, so `close` has to return without it.
  link.answer = () => new Promise<void>((resolve) => (answer = resolve))
  await bridge.close()
  expect(await ended('t')).toMatchObject({ reason: 'bridge_stopped' })
  answer()
})
