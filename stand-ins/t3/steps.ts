import { exec } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Thread } from './thread'

type Turn = { thread: Thread; signal: AbortSignal }

const QUESTIONS = [
  {
    id: 'store',
    header: 'Storage',
    question: 'Where should sessions live?',
    options: [{ label: 'Postgres', description: 'Already there' }, { label: 'Redis' }],
  },
  {
    id: 'checks',
    header: 'Checks',
    question: 'Which should run?',
    multiSelect: true,
    options: [{ label: 'Lint' }, { label: 'Tests' }],
  },
]

const STEPS: Record<string, (turn: Turn, words: string) => unknown> = {
  think: ({ thread }, text) => thread.add({ type: 'reasoning', text }),
  plan: ({ thread }, words) =>
    thread.add({
      type: 'todo_list',
      steps: words
        .split(', ')
        .map((text, index) => ({ text, status: ['completed', 'in_progress'][index] ?? 'pending' })),
    }),
  async say({ thread, signal }, text) {
    const item = thread.add({ type: 'assistant_message', text: '', streaming: true })
    for (const word of text.split(/(?<= )/)) {
      await sleep(2, undefined, { signal })
      thread.update(item, { text: item.text + word })
    }
    thread.update(item, { streaming: false })
  },
  run,
  async ask(turn, command) {
    const options = [{ decision: 'accept' }, { decision: 'decline' }]
    const { decision } = await turn.thread.ask('command', { type: 'approval_request', prompt: command, options })
    if (decision === 'accept') await run(turn, command)
  },
  async question({ thread }) {
    const { answers } = await thread.ask('user_input', { type: 'user_input_request', questions: QUESTIONS })
    if (answers)
      thread.add({
        type: 'assistant_message',
        text: `Going with ${QUESTIONS.flatMap(({ id }) => answers[id]).join(', ')}.`,
      })
  },
  edit({ thread }, words) {
    const [fileName = '', ...line] = words.split(' ')
    const before = thread.repository.snapshot()
    appendFileSync(join(thread.repository.root, fileName), `${line.join(' ')}\n`)
    const diffStr = thread.repository.diff(before, thread.repository.snapshot())
    thread.add({ type: 'file_change', fileName, additions: 1, deletions: 0, diffStr })
  },
  async reply(turn, text) {
    const heard = turn.thread.heard.at(-1)?.text ?? ''
    const [, form = ''] = /answer a message with:\n(.*?<<'(\w+)'\ntext\n\2)\n/.exec(heard) ?? []
    const [, messageId = ''] = /^Message (\w+) /m.exec(heard) ?? []
    await run(
      turn,
      form.replace('MESSAGE_ID', messageId).replace('\ntext\n', () => `\n${text}\n`),
    )
  },
  wait: ({ thread, signal }) => once(thread, 'heard', { signal }),
  fail: (_turn, message) => Promise.reject(new Error(message)),
}

/** A message is a list of steps joined by `then`. */
export async function takeSteps(thread: Thread, text: string, signal: AbortSignal): Promise<undefined> {
  const nameOf = (step: string) => step.split(' ')[0] ?? ''
  // Whoever sent the message isn't done with it yet.
  await sleep(1)
  for (const step of (Object.hasOwn(STEPS, nameOf(text)) ? text : thread.onMessage).split(' then ')) {
    signal.throwIfAborted()
    await STEPS[nameOf(step)]?.({ thread, signal }, step.slice(nameOf(step).length + 1))
  }
}

async function run({ thread, signal }: Turn, input: string): Promise<void> {
  const item = thread.add({ type: 'command_execution', input, status: 'running' })
  const env = { PATH: process.env.PATH, T3CODE_THREAD_ID: thread.id }
  const outcome = await new Promise<object>((resolve) => {
    exec(input, { cwd: thread.repository.root, env, signal }, (error, stdout, stderr) =>
      resolve({ output: stdout + stderr, exitCode: error ? Number(error.code) || 1 : 0 }),
    )
  })
  thread.update(item, { ...outcome, status: 'completed' })
}
