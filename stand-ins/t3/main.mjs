#!/usr/bin/env node
// The command line of the stand-in. Like the real one it finds its server through the data folder.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

const words = process.argv.slice(2)
const baseDir = words.includes('--base-dir') ? words[words.indexOf('--base-dir') + 1] : process.env.T3_STAND_IN_HOME
const { url, secret } = JSON.parse(readFileSync(join(baseDir, 'server.json'), 'utf8'))
const response = await fetch(`${url}/tool`, { method: 'POST', body: JSON.stringify({ secret, words }) })
console.log(await response.text())
process.exit(response.ok ? 0 : 1)
