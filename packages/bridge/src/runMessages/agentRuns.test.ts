import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { expect, it } from 'vitest'
import { localRequest } from '../local/localClient'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { teamWithClaude } from '../testing/teamWithClaude'
import { ANSWER_HINT } from './answerHints'

// The built bridge, a real room, and the stand-in for Claude Code in a real pseudo-terminal.

it('hands a message to a working agent once, and wakes an idle one, which answers as its run', async () => {
  const { ben, startClaude } = await teamWithClaude()
  const claude = await startClaude()
  await claude.type('work until heard then work 3')
  await claude.waitFor('worked')
  await expect.poll(claude.run, PATIENTLY).toMatchObject({ state: 'working' })
  const first = await claude.write('Hello')
  await expect.poll(claude.run, PATIENTLY).toMatchObject({ state: 'done' })
  expect(claude.all('heard')).toMatchObject([{ how: 'context', event: 'PostToolUse' }])
  const text = claude.all('heard')[0]?.text ?? ''
  expect(text).not.toContain('END_OF_MESSAGE')
  expect(text.replaceAll(/END_OF_\w+/g, 'END_OF_MESSAGE').split('\n')).toEqual([
    expect.stringMatching(/^Varlo Roda: 1 new message for this run\./),
    '',
    `Message ${first} in "#general", from "Ben", a person. "Ben" is accountable for it and is not this run's driver.`,
    expect.stringMatching(/^> .* Hello$/),
    '',
    ...ANSWER_HINT.split('\n'),
  ])
  expect(JSON.stringify(claude.all('hook'))).not.toContain('varloAck')

  await claude.type('on message run varlo-bridge reply $MESSAGE_ID On it then fail')
  await claude.waitFor('idle', 2)
  const second = await claude.write('Still there?')
  expect(await claude.waitFor('heard', 1)).toMatchObject({ how: 'wake', text: expect.stringContaining('Still there?') })
  expect((await claude.waitFor('ran')).stdout).toMatch(
    /^Posted as Claude Code \(Ana\) in .*#general \(message \w+\)\.\n$/,
  )
  await expect.poll(claude.run, PATIENTLY).toMatchObject({ state: 'failed' })
  expect(await ben.query(api.messages.get, { messageId: second })).toMatchObject({ replyCount: 1 })
  expect(await ben.query(api.runs.live, {})).toMatchObject([{ hearing: 'mid_task' }])
  expect(await claude.inbox()).toMatchObject({
    messages: [
      { messageId: second, status: 'delivered', how: 'next_turn' },
      { messageId: first, status: 'delivered', how: 'mid_task' },
    ],
  })
})

it('asks its approvals in the room, and obeys the answer', async () => {
  const { ana, startClaude } = await teamWithClaude()
  const claude = await startClaude()
  const file = join(claude.workspace, 'x')
  writeFileSync(file, '')
  for (const [turn, answer] of (['deny', 'allow'] as const).entries()) {
    await claude.type('ask rm x')
    const prompt = { kind: 'approval', text: 'Allow Bash?', action: 'rm x' }
    await expect.poll(claude.run, PATIENTLY).toMatchObject({ state: 'waiting', prompt })
    const promptId = (await claude.run())?.prompt?.promptId ?? ''
    await ana.mutation(api.inbox.answer, { runId: claude.runId, answer, promptId })
    expect(await claude.waitFor('decision', turn)).toMatchObject({ behavior: answer })
    await expect.poll(claude.run, PATIENTLY).toMatchObject({ state: 'done' })
    expect(existsSync(file)).toBe(answer === 'deny')
  }
})

it('posts a file as the run, which another run finds in its workspace until it ends; but not with a wrong secret', async () => {
  const { ana, channelId, startClaude } = await teamWithClaude()
  const [writer, reader] = [await startClaude(), await startClaude()]
  writeFileSync(join(writer.workspace, 'a.txt'), 'tides')
  const say = `varlo-bridge say --in "#general" --file a.txt hi '${runToken(reader.runId)}'`
  await writer.type(`run VARLO_TERMINAL_SECRET=${'x'.repeat(43)} ${say} then run ${say}`)
  expect(await writer.waitFor('ran')).toMatchObject({
    code: 1,
    stderr: "Bridge command failed: This terminal isn't shared with the room, so it can't post as a run.\n",
  })

  const { text } = await reader.waitFor('heard')
  const path = /^Its 1 attached file was saved for this run at:\n- (.*)$/m.exec(text)?.[1] ?? ''
  expect([path.startsWith(join(reader.workspace, '.varlo-zozu', 'files')), readFileSync(path, 'utf8')]).toEqual([
    true,
    'tides',
  ])
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([
    { asRun: { runId: writer.runId }, attachments: [{ name: 'a.txt', contentType: 'text/plain' }] },
  ])
  await ana.mutation(api.runs.stop, { runId: reader.runId })
  await expect.poll(() => existsSync(path), PATIENTLY).toBe(false)
})

it('takes the rest of a list for no text of a file, and says that a file went alone', async () => {
  const { ana, channelId, startClaude } = await teamWithClaude()
  const claude = await startClaude()
  const post = 'varlo-bridge say --in "#general" --file $f'
  await claude.type(`run touch a b; ls a b | while read f; do ${post}; done; f=a; echo tide | ${post} --stdin`)
  const { stdout } = await claude.waitFor('ran')
  expect(stdout.split('\n').map((line) => line.includes('went without a text'))).toEqual([true, true, false, false])
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([
    { body: '', attachments: [{ name: 'a' }] },
    { body: '', attachments: [{ name: 'b' }] },
    { body: 'tide', attachments: [{ name: 'a' }] },
  ])
})

it('leaves no message waiting when the bridge is killed between claim and acknowledgement', async () => {
  const { bridge, startClaude } = await teamWithClaude()
  const claude = await startClaude()
  await claude.type('run printf %s $VARLO_TERMINAL_SECRET then wait')
  await claude.waitFor('waiting')
  await claude.write('Hello')
  const secret = (await claude.waitFor('ran')).stdout
  const hook = { type: 'hook', terminalId: claude.terminalId, secret, event: 'PostToolUse' }
  await expect.poll(() => localRequest(bridge.socketPath, hook), PATIENTLY).toHaveProperty('varloAck')
  bridge.child.kill('SIGKILL')
  await bridge.ended
  await bridge.run()
  expect(await claude.run()).toMatchObject({ endedAt: expect.any(Number) })
  expect(await claude.inbox()).toMatchObject({ waiting: 0, messages: [{ status: 'failed', error: 'unsure' }] })
})
