import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { keyboard } from '../shared/keyboard.mjs'
import { Lines } from '../shared/lines.mjs'
import { note } from '../shared/log.mjs'
import { nameProcess } from '../shared/processName.mjs'
import { attachToAppServer, serveAppServer } from './appServer.mjs'
import { Hooks } from './hooks.mjs'
import { Server } from './server.mjs'

const TEXT = { type: 'string' }
const { values: flags, positionals } = parseArgs({
  strict: false,
  options: { listen: TEXT, remote: TEXT, 'add-dir': TEXT, config: { ...TEXT, short: 'c', multiple: true } },
})
const home = process.env.CODEX_HOME || join(homedir(), '.codex')
const pathOf = (address) =>
  address?.slice('unix://'.length) || join(home, 'app-server-control', 'app-server-control.sock')

nameProcess('codex')
note(process.env.CODEX_STAND_IN_LOG, { type: 'launched', args: process.argv.slice(2), pid: process.pid })
if (positionals[0] === 'app-server') {
  if (process.env.CODEX_STAND_IN_SERVER === 'broken') process.exit(1)
  if (process.env.CODEX_STAND_IN_SERVER === 'stubborn') process.on('SIGTERM', () => {})
  await startServer()
} else if (flags.remote && (flags['add-dir'] || flags.worktree)) {
  console.error('That option is not supported with --remote.')
  process.exit(1)
} else {
  const send = flags.remote ? await attachToAppServer(pathOf(flags.remote), show) : await startServer()
  const lines = new Lines(keyboard({ pasteLength: 3 }))
  send('standIn/type', { line: '/new' })
  for (let line = await lines.next(); line !== undefined; line = await lines.next()) {
    // Without `--remote` this process also plays the shared server, which outlives its screens.
    if (line === '/quit' && flags.remote) break
    send('standIn/type', { line })
  }
  process.exit(0)
}

async function startServer() {
  let tellClients = () => {}
  const server = new Server(new Hooks(flags.config ?? []), (method, params) => {
    show({ method, params })
    tellClients(method, params)
  })
  const answer = (method, params) => server.answer(method, params)
  if (!flags['no-daemon']) tellClients = await serveAppServer(pathOf(flags.listen), answer)
  return answer
}

function show({ method, params }) {
  if (method === 'standIn/shown') console.log(params.text.trimEnd())
}
