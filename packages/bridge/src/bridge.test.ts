import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { bridgeInProcess, OWNER } from './testing/bridgeInProcess'
import { temporaryFolder } from './testing/temporaryFolder'

it('registers with its cursor and the tools that it finds', async () => {
  const bin = temporaryFolder()
  for (const tool of ['tmux', 'hermes']) writeFileSync(join(bin, tool), '', { mode: 0o755 })
  vi.stubEnv('PATH', bin)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { link } = await bridgeInProcess({ afterSeq: 0 })
  expect(link.sent).toMatchObject([
    { type: 'register_machine', afterSeq: 0, tools: ['hermes-agent', 'tmux'] },
    { type: 'bridge_features' },
  ])
})

it('passes over a message that it does not know, and refuses the start of what it does not have', async () => {
  const { tell, link } = await bridgeInProcess({ adapters: [] })
  await tell('something_newer')
  await tell('share_space', { spaceId: 's', spaceRef: 'local:a', sharedBy: OWNER, access: 'watch' })
  await tell('start_thread', { runId: 'r', harness: 'codex', startedBy: OWNER })
  expect(link.sent.slice(2)).toMatchObject([{ reason: 'spaces_unavailable' }, { reason: 't3_unavailable' }])
  await expect(tell('stop_sharing', { v: 2 })).rejects.toThrow('Unsupported bridge protocol version')
})

it('tells the room of its terminals when it closes, but does not wait on a room that has gone', async () => {
  const { bridge, link, start, ended } = await bridgeInProcess()
  await start('t', 'cat')
  let answer = () => {}
  link.answer = () => new Promise<void>((resolve) => (answer = resolve))
  await bridge.close()
  expect(await ended('t')).toMatchObject({ reason: 'bridge_stopped' })
  answer()
})
