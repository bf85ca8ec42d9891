import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { nameProcess } from '../shared/processName.mjs'
import { callAppServer, serveAppServer } from './appServer.mjs'
import { Thread } from './thread.mjs'

const { values: flags, positionals } = parseArgs({
  strict: false,
  options: { thread: { type: 'string' }, message: { type: 'string' } },
})
const home = process.env.CODEX_HOME || join(homedir(), '.codex')
const socketPath = join(home, 'app-server-control', 'app-server-control.sock')

nameProcess('codex')
if (positionals[0] === 'queue') {
  const { error } = await callAppServer(socketPath, 'standIn/queue', { threadId: flags.thread, text: flags.message })
  if (error) console.error(error.message)
  process.exit(error ? 1 : 0)
}

const thread = new Thread()
if (!flags['no-daemon']) await serveAppServer(socketPath, (method, params) => thread.answer(method, params))
await thread.run()
process.exit(0)
