import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { readLocalRoom } from '@varlo/room-host/localRoom'
import { expect, it } from 'vitest'
import { PATIENTLY } from './testing/bridgeInProcess'
import { slowLine } from './testing/slowLine'
import { teamWithBridge } from './testing/teamWithBridge'

const FAULT_MS = 5000
const COUNTS = 'i=0; until [ -e end ]; do i=$((i+1)); echo $i; echo $i >> "$FILE"; sleep 0.05; done; echo the end'

// Linux can tell a running process that its disk is full.
it.runIf(process.platform === 'linux')('terminals work on through the faults of an unlucky day', async () => {
  const line = slowLine()
  const { host, ana, bridge, start } = await teamWithBridge({ limits: { slots: 9 }, through: line.to })
  const counting = await Promise.all(['a', 'b', 'c'].map((name) => start(`FILE=${name}; ${COUNTS}`)))
  const typed = await start('cat >> typed')
  const made = (name: string) => expect.poll(() => existsSync(join(bridge.folder, name)), PATIENTLY).toBe(true)
  const roomProcess = () => {
    const supervisor = readLocalRoom(host.dataFolder)?.pid
    return Number(execFileSync('pgrep', ['-o', '-P', `${supervisor}`]))
  }
  const fill = (pid = 0) => execFileSync('prlimit', ['--pid', `${pid}`, '--fsize=64:'])
  const free = (pid = 0) => execFileSync('prlimit', ['--pid', `${pid}`, '--fsize=unlimited:'])

  const room = roomProcess()
  process.kill(room, 'SIGSTOP')
  await sleep(FAULT_MS)
  process.kill(room, 'SIGCONT')
  await sleep(1000)

  await host.kill()
  await sleep(1000)
  await host.restart()
  await counting[0]?.printed('1')

  const again = roomProcess()
  fill(again)
  await sleep(FAULT_MS)
  free(again)
  await counting[0]?.printed('1')

  fill(bridge.child.pid)
  const during = await start('echo ran >> during')
  await ana.mutation(api.terminals.input, { terminalId: typed.terminalId, data: 'full\r' })
  await made('during')
  await sleep(FAULT_MS)
  free(bridge.child.pid)

  line.cut()
  await sleep(FAULT_MS)
  line.mend()

  writeFileSync(join(bridge.folder, 'end'), '')
  await ana.mutation(api.terminals.input, { terminalId: typed.terminalId, data: 'done\r\x04' })
  for (const [index, terminal] of counting.entries()) {
    const shown = (await terminal.ended()).text.trimEnd().split('\n')
    const counted = readFileSync(join(bridge.folder, 'abc'.charAt(index)), 'utf8')
      .trimEnd()
      .split('\n')
    expect(counted).toEqual(counted.map((_, place) => `${place + 1}`))
    expect(shown).toEqual([...counted, 'the end'])
  }
  await Promise.all([typed.ended(), during.ended()])
  const read = (name: string) => readFileSync(join(bridge.folder, name), 'utf8')
  expect([read('typed'), read('during')]).toEqual(['full\ndone\n', 'ran\n'])
  expect(bridge.child.exitCode).toBeNull()
})
