import { readdirSync, readFileSync, statSync } from 'node:fs'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { logThrough } from '../../shared/logRules'
import { log, recentLines, startLogging } from './log'
import { pipeToRotating, RotatingFile } from './logFile'
import { formatLine } from './logLine'
import { windowLineTaker } from './windowLines'

const AT = new Date(0)
const numbered = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`f${index}`, index]))

describe('a line', () => {
  it.each([
    [{ Token: undefined, gone: undefined, '1st': 1, 'two words': 2 }, 'Token=[refused]'],
    [{ third: 1 / 3, never: Number.NaN, yes: true, none: null }, 'third=0.333 never=NaN yes=true none=null'],
    [{ state: 'a\n b', sum: 'a=b', path: '/home/ana/x' }, 'state="a b" sum="a=b" path=~/x'],
    [{ reason: 'Bearer abcdefghij' }, 'reason="Bearer [token]"'],
    [{ nested: { words: 'private' } }, 'nested="{\\"[redacted]\\"}"'],
    [{ long: 'ab.'.repeat(50) }, `long=${'ab.'.repeat(40)}…`],
  ])('writes the fields %j', (fields, written) => {
    expect(formatLine(AT, 'info', 'app', 'went', fields, '/home/ana')).toBe(
      `1970-01-01T00:00:00.000Z INFO  [app] went ${written}`,
    )
  })

  it("can't be made to look like two, and counts the fields that it has no room for", () => {
    const line = formatLine(AT, 'error', 'a] b', 'one\ntwo', numbered(25))
    expect(line).toMatch(/^\S+ ERROR \[other\] one two f0=0 .* f19=19 fieldsDropped=5$/)
  })
})

describe('a rotating file', () => {
  it('keeps a set number of old files, and reads its newest lines across two of them', () => {
    const folder = temporaryFolder()
    for (let line = 10; line < 24; line++) new RotatingFile(folder, 'a.log', 9, 2).write(String(line))

    const file = new RotatingFile(folder, 'a.log', 9, 2)
    expect(readdirSync(folder)).toEqual(['a.log', 'a.log.1', 'a.log.2'])
    expect([file.tail(4), file.tail(0)]).toEqual([['20', '21', '22', '23'], []])
    expect(statSync(file.path).mode & 0o777).toBe(0o600)
  })

  it('cuts what is larger than a whole file between two characters', () => {
    const file = new RotatingFile(temporaryFolder(), 'a.log', 15)
    file.append('ä'.repeat(20))
    expect(readFileSync(file.path, 'utf8')).toBe('ää …[cut]\n')
  })

  it("takes a child's output with its split characters whole", async () => {
    const file = new RotatingFile(temporaryFolder(), 'a.log')
    const output = Readable.from([Buffer.from([0x61, 0xc3]), Buffer.from([0xa4])], { objectMode: false })
    pipeToRotating(output, file)
    await finished(output)
    expect(file.tail(1)).toEqual(['aä'])
  })
})

it('keeps lines in memory while there is no folder for them, and writes them once there is', () => {
  log.warn('app', 'early')
  log.debug('app', 'not asked for')
  startLogging({ logsDir: '/dev/null/logs', isDevelopment: false })
  log.info('app', 'later')
  const inMemory = recentLines(10)
  expect(inMemory).toEqual([expect.stringMatching(/WARN {2}\[app] early$/), expect.stringMatching(/later$/)])

  const logsDir = temporaryFolder()
  startLogging({ logsDir, isDevelopment: false })
  expect(readFileSync(`${logsDir}/varlo-zozu.log`, 'utf8')).toBe(`${inMemory.join('\n')}\n`)
})

it("takes 50 of the window's lines in a second, and says in the next how many it dropped", () => {
  vi.useFakeTimers({ now: 5000 })
  onTestFinished(() => void vi.useRealTimers())
  const written: string[] = []
  const take = windowLineTaker(logThrough((...line) => written.push(formatLine(AT, ...line).slice(25))))

  take('trace', 'chat', 'no such level', {})
  for (let line = 0; line < 60; line++) take('info', 'chat', 'sent', [line])
  vi.advanceTimersByTime(1000)
  take('info', 'chat', 'wide', numbered(30))

  expect(written).toEqual([
    ...Array(50).fill('INFO  [renderer:chat] sent'),
    'WARN  [log] dropped renderer lines count=10',
    expect.stringMatching(/wide f0=0 .* fieldsDropped=1$/),
  ])
})
