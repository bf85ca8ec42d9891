import { execFileSync } from 'node:child_process'
import { api } from '@varlo/backend/api'
import type { HarnessId } from '@varlo/backend/lib/harnesses'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { expect } from 'vitest'
import { socketName } from '../codex/serverProcess'
import { PATIENTLY } from './bridgeInProcess'
import { teamWithBridge } from './teamWithBridge'
import type { TestBridgeOptions } from './testBridge'

/** A real room and bridge, in which Ana starts an agent in a terminal and Ben writes to it from #general. */
export async function teamWithAgent(harness: HarnessId, cwd: string, options: TestBridgeOptions) {
  const team = await teamWithBridge(options)
  const { ana, ben, machineId } = team
  const [general] = await ana.query(api.channels.list, {})
  const { runId, terminalId } = await ana.mutation(api.runs.start, { machineId, harness, cwd, access: 'suggest' })
  if (!general || !terminalId) throw new Error('The team has no channel, or the run no terminal.')
  const run = () => ana.query(api.runs.get, { runId })
  const press = (data: string) => ana.mutation(api.terminals.input, { terminalId, data })
  const becomes = (state: string, prompt?: object) =>
    expect.poll(run, PATIENTLY).toMatchObject({ state, ...(prompt && { prompt }) })
  return {
    ...team,
    runId,
    terminalId,
    run,
    becomes,
    press,
    type: (line: string) => press(`${line}\r`),
    /** As Ben's suggestion, which Ana sends. */
    async send(command: string) {
      await ben.mutation(api.terminals.suggest, { terminalId, command })
      const [suggestion] = await ana.query(api.terminals.suggestions, { terminalId })
      if (suggestion) await ana.mutation(api.terminals.sendSuggestion, { suggestionId: suggestion.suggestionId })
    },
    /** Raw: what a full-screen program draws makes no plain text. */
    screen: async () =>
      (await ana.query(api.terminals.output, { terminalId, afterSeq: 0 })).chunks.map(({ data }) => data).join(''),
    write: (text: string) =>
      ben.mutation(api.messages.post, { channelId: general.channelId, body: `${runToken(runId)} ${text}` }),
    /** What became of the messages to the run, oldest first. */
    async deliveries() {
      const { messages = [] } = await ana.query(api.runs.inbox, { runId })
      return messages.map(({ status, how }) => (status === 'delivered' ? how : status)).reverse()
    },
    async answer(action: string, answer: 'allow' | 'deny') {
      await becomes('waiting', { kind: 'approval', action: expect.stringContaining(action) })
      await ana.mutation(api.inbox.answer, { runId, answer, promptId: (await run())?.prompt?.promptId ?? '' })
    },
  }
}

/** Codex's app server of this one terminal, with its process group. */
export function killAppServerOf(terminalId: string): void {
  const listed = execFileSync('ps', ['-eww', '-o', 'pgid=,args='], { encoding: 'utf8', maxBuffer: 2 ** 26 }).split('\n')
  const server = listed.find((line) => line.includes('app-server --listen') && line.includes(socketName(terminalId)))
  if (!server) throw new Error('The terminal has no app server.')
  process.kill(-Number.parseInt(server, 10), 'SIGKILL')
}
