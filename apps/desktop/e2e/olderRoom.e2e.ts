import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { pairMachine } from '@varlo/backend/testing'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { backUp } from '@varlo/room-host/testing'
import { expect, it } from 'vitest'
import { channelNamed, onScreen, openTeam, openUnfiledTerminal } from './support'

it('an open terminal and banners go on after an older backup was put in place of the room', async () => {
  const log = join(temporaryFolder(), 'banners')
  const { host, ana, ben } = await openTeam(['Ana'], { others: ['Ben'], env: { VARLO_NOTIFY_LOG: log } })
  const run = await (await pairMachine(host, ana)).start(ana)
  const { channelId } = await channelNamed(ben)
  const mention = async (words: string) => {
    await ben.mutation(api.messages.post, { channelId, body: `<@${ana.memberId}> ${words}` })
    await expect.poll(() => readFileSync(log, 'utf8')).toContain(words)
  }
  await run.print('before\r\n')
  await openUnfiledTerminal(ana.page, 'Claude Code run')
  await onScreen(ana.page, 'before')

  const putBack = await backUp(host)
  for (const line of ['one', 'two', 'three']) {
    await run.print(`${line}\r\n`)
    await onScreen(ana.page, line)
    await mention(`hear ${line}`)
  }
  await putBack()
  await run.print('after\r\n')
  await onScreen(ana.page, 'after')
  await mention('hear this too')
  expect(await ana.page.locator('.xterm-rows').innerText()).not.toContain('three')
})
