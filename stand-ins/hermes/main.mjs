import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { note } from '../shared/log.mjs'
import { nameProcess } from '../shared/processName.mjs'
import { serveGateway } from './gateway.mjs'

// Never the real home folder: a test must not touch a developer's own sessions.
const home = process.env.HERMES_HOME
if (!home) throw new Error('The stand-in for Hermes Agent needs HERMES_HOME.')

nameProcess('hermes')
if (process.argv[2] === 'gateway') await serveGateway(home)
else {
  let sessionId = newSession()
  for await (const line of createInterface({ input: process.stdin })) {
    if (line === '/new') sessionId = newSession()
    else {
      const socket = connect(join(home, 'gateway.sock')).on('error', () => console.log('No gateway runs.'))
      socket.resume().end(`${JSON.stringify({ verb: 'stand-in-type', params: { sessionId, line } })}\n`)
    }
  }
}

function newSession() {
  const sessionId = randomUUID()
  const device = execFileSync('tty', { stdio: ['inherit', 'pipe', 'ignore'], encoding: 'utf8' }).trim()
  mkdirSync(join(home, 'terminal-sessions'), { recursive: true })
  writeFileSync(
    join(home, 'terminal-sessions', `tty${device.replaceAll('/', '-')}`),
    JSON.stringify({ session_id: sessionId }),
  )
  note(process.env.HERMES_STAND_IN_LOG, { type: 'started', sessionId }, `Hermes Agent stand-in, session ${sessionId}`)
  return sessionId
}
