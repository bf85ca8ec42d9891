import { appendFileSync } from 'node:fs'
import { basename } from 'node:path'

const call = [basename(process.argv[1]), ...process.argv.slice(2)].join(' ')
const { SYSTEMD_STAND_IN_LOG: log, SYSTEMD_STAND_IN_ANSWERS: answers = '{}' } = process.env
const [, answer = {}] = Object.entries(JSON.parse(answers)).find(([word]) => process.argv.includes(word)) ?? []

if (log) appendFileSync(log, `${JSON.stringify(call)}\n`)
process.stdout.write(answer.stdout ?? '')
process.stderr.write(answer.stderr ?? '')
process.exitCode = answer.code ?? 0
