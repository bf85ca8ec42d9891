import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { agentInRoom } from '../testing/agentInRoom'
import { CLI_GUIDE } from './guide'

const CHARACTERS_PER_TOKEN = 4

it('leads an agent from a mention that came before it through a task, in two calls a step and 10,000 tokens', async () => {
  const { env, ana, ben, agentId, mention } = await agentInRoom(['zozu.read', 'messages.post', 'work.manage'])
  const { hear, run, callsOfStep, charactersRead } = readerOfGuide(env)
  const calls: number[] = []
  const messageId = await mention('Which tide is next?')
  await run('messages post', await hear(), { words: '`Ebb`, at $HOME' })
  calls.push(callsOfStep())
  expect(await ben.query(api.messages.replies, { messageId })).toMatchObject([{ body: '`Ebb`, at $HOME' }])

  const taskId = await ana.mutation(api.tasks.create, { title: 'Count the buoys' })
  const { runId } = await ana.mutation(api.runs.start, { via: 'agent', agentId, taskId })
  const given = () => ana.query(api.runs.get, { runId })
  await run('runs report', await hear(), { state: 'waiting', words: "Don't `red` ones count, or what's $5?" })
  calls.push(callsOfStep())
  expect(await given()).toMatchObject({ state: 'waiting', prompt: { text: "Don't `red` ones count, or what's $5?" } })

  await ana.mutation(api.runs.reply, { runId, text: 'Only those' })
  const reply = await hear()
  await run('runs report', reply, { state: 'working', words: 'At the first pier' })
  calls.push(callsOfStep())
  expect(reply.preview).toBe('Only those')
  expect(await given()).toMatchObject({ state: 'working', given: { lastMessage: { text: 'At the first pier' } } })

  await run('runs report', reply, { state: 'done', words: '7 buoys' })
  await run('tasks keepRun', reply)
  calls.push(callsOfStep())
  expect(await ana.query(api.tasks.get, { taskId })).toMatchObject({ keptRunId: runId })
  expect(calls).toEqual([2, 2, 2, 2])
  expect(charactersRead() / CHARACTERS_PER_TOKEN).toBeLessThan(10_000)
}, 60_000)

/** Types the guide's own lines into a shell. What they leave open comes from the room's answers alone. */
function readerOfGuide(env: Record<string, string>) {
  let characters = CLI_GUIDE.length
  let calls = 0

  async function type(line: string): Promise<string> {
    calls++
    const { stdout, stderr } = await promisify(execFile)('/bin/sh', ['-c', line], { env })
    characters += line.length + stdout.length + stderr.length
    return stdout
  }

  return {
    charactersRead: () => characters,
    callsOfStep() {
      const count = calls
      calls = 0
      return count
    },
    async hear(): Promise<Record<string, string>> {
      return JSON.parse(await type(exampleOf('wait').replace('NAME', 'scout'))).events[0].data
    },
    async run(command: string, about: Record<string, string>, { words = '', state = '' } = {}): Promise<void> {
      const line = exampleOf(command)
        .replace(/(\w+)=ID/g, (_all, name) => `${name}=${about[name]}`)
        .replace('MESSAGE_ID', `${about.messageId}`)
        .replace('state=working', `state=${state}`)
        .replace(/(?<=\n)text(?=\n)/, () => words)
      await type(line)
    },
  }
}

function exampleOf(command: string): string {
  const [, line, text = ''] =
    new RegExp(`^  (varlo ${command} .*?)(?: {2}.*)?\n(text\n\\w+\n)?`, 'm').exec(CLI_GUIDE) ?? []
  return `${line}\n${text}`
}
