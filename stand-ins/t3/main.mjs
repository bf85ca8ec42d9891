#!/usr/bin/env node
// The command line of the stand-in. Like the real one it finds its server through the data folder.
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'

const words = process.argv.slice(2)
const baseDir = words.includes('--base-dir') ? words[words.indexOf('--base-dir') + 1] : process.env.T3_STAND_IN_HOME
const { url, secret } = JSON.parse(readFileSync(join(baseDir, 'server.json'), 'utf8'))
// Not `fetch`: it compiles its parser in each process, which on a busy machine outlasts the bridge's wait for a tool.
const asked = request(`${url}/tool`, { method: 'POST', agent: false }).end(JSON.stringify({ secret, words }))
const [response] = await once(asked, 'response')
response.pipe(process.stdout)
process.exitCode = response.statusCode === 200 ? 0 : 1
