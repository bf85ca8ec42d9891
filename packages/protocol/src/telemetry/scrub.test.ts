/*
 * Checks what the scrubbing functions let through: single texts, error messages, a whole event,
 * paths and the switches that turn reports off. The cases lean on boundaries, where a value one
 * character shorter or one letter different must come out untouched. The event test runs the parts
 * together, from options built out of an environment to the finished record.
 */
import { expect, it } from 'vitest'
import { MESSAGE_REMOVED, redact, safeMessage, scrubEvent, scrubOptions, shortenPath, telemetryDisabled } from './scrub'

it.each([
  ["it's a 'secret' plan", "it'[redacted]' plan"],
  ['sent "a"\nand "b" off', 'sent "[redacted]" off'],
  ['jwt eyJhbGci.eyJzdWIi.c2ln', 'jwt [token]'],
  ['bearer abcdefgh, Bearer abcdefg', 'bearer [token], Bearer abcdefg'],
  ['vrt_abcd-efgh and sk_live_0123456789abcdef', '[secret] and [secret]'],
  ['ABCD-2345 but not ABCO-2341', '[code] but not ABCO-2341'],
  ['to ada+x@example.co.uk', 'to [email]'],
  ['a@b.c+d@e.f, 1://x?y', '[email][email], 1://x?y'],
  ['at HTTPS://a.test/p?key=1#x then', 'at HTTPS://a.test/p then'],
  [`${'aF'.repeat(16)} ${'z'.repeat(40)}==`, '[hex] [blob]'],
  ['ab '.repeat(101), `${'ab '.repeat(100)}…`],
])('redacts %j', (text, redacted) => {
  expect(redact(text)).toBe(redacted)
})

// Each piece repeats the beginning of something that a pattern looks for, so that a pattern with a
// costly failure would fail at every position.
it.each(['a', 'eyJ-', 'a://', 'a.', 'a@', '1'])('gets through a megabyte of %j in linear time', (piece) => {
  const text = piece.repeat(1_000_000 / piece.length)
  // Processor time, in microseconds, rather than time on the clock: other work on the machine
  // doesn't count. The bound below is thus three seconds.
  const began = process.cpuUsage()
  redact(text)
  safeMessage('Error', text, [])
  // A pattern that starts again at every letter takes minutes.
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(3000)
})

// With the shorter value replaced first, `eight888-more` would become `[env]-more` and keep the
// rest of the longer one.
it('takes out environment values of eight characters and more, the longer first', () => {
  const { envValues } = scrubOptions({ A: 'seven77', B: 'eight888', C: 'eight888-more' })
  expect(redact('seven77 eight888-more eight888', envValues)).toBe('seven77 [env] [env]')
})

// An empty list means a known environment with nothing to hide; `undefined` means an unknown one.
// The camera message shows the difference: its 10 becomes `<n>`, so the template differs from the
// message and is sent only with a known environment. `Failed to fetch` equals its template and
// passes either way.
it.each([
  ['TypeError', "Cannot read 'plan' of null", undefined, "Cannot read '[redacted]' of null"],
  ['Error', 'Failed to fetch', undefined, 'Failed to fetch'],
  ['Error', 'Could not open /home/ada/plan.md', [], MESSAGE_REMOVED],
  ['Error', "The camera didn't open within 10 seconds.", [], "The camera didn't open within <n> seconds."],
  ['Error', "The camera didn't open within 10 seconds.", undefined, MESSAGE_REMOVED],
  ['Error', "WebSocket closed 'x' by wss://a.test/x 0123456789", [], 'WebSocket closed <q> by <url> <id>'],
])('of a %s saying %j, environment %j, sends %j', (type, message, envValues, sent) => {
  expect(safeMessage(type, message, envValues)).toBe(sent)
})

// `HOME` acts in two ways here: as an environment value it turns the tag into `in [env]`, and as
// the home folder it shortens the paths of frames and images.
it('keeps of an event only what is about code and computer', () => {
  const frame = { filename: '/home/ada/app/a.js', lineno: 3, vars: { plan: 1 }, context_line: 'x' }
  const event = {
    event_id: 'e1',
    server_name: 'adas-laptop',
    extra: { plan: 1 },
    message: 'my plan',
    logentry: { message: "'GPU' process exited with 'crashed'", params: ['plan'] },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'Uncaught CompileError: WebAssembly.compile(): bad byte 12',
          mechanism: { type: 'onerror', data: { plan: 1 } },
          stacktrace: { frames: [frame] },
        },
      ],
    },
    breadcrumbs: [
      { category: 'console', message: 'plan' },
      { category: 'fetch', data: { method: 'GET', url: 'https://ada:pw@a.test:8/p?q#f', body: 'plan' } },
    ],
    user: { id: 'm1', email: 'ada@a.test' },
    tags: { where: 'in /home/ada', count: 2 },
    contexts: { device: { name: 'laptop', arch: 'x64' }, os: { name: 'Linux', user: 'ada' }, state: { plan: 1 } },
    request: { url: 'https://a.test/p?q', headers: { cookie: 'c' } },
    debug_meta: { images: [{ code_file: 'file:///home/ada/a.js', debug_id: 'd' }] },
  }
  expect(scrubEvent(event, scrubOptions({ HOME: '/home/ada' }))).toEqual({
    event_id: 'e1',
    sdk: { settings: { infer_ip: 'never' } },
    message: MESSAGE_REMOVED,
    logentry: { message: "'GPU' process exited with 'crashed'" },
    exception: {
      values: [
        {
          type: 'CompileError',
          value: 'WebAssembly.compile(): bad byte <n>',
          mechanism: { type: 'onerror' },
          stacktrace: { frames: [{ filename: 'app:///~/app/a.js', lineno: 3 }] },
        },
      ],
    },
    breadcrumbs: [{ category: 'fetch', data: { method: 'GET', url: 'https://a.test:8/p' } }],
    user: { id: 'm1' },
    tags: { where: 'in [env]', count: 2 },
    contexts: { device: { arch: 'x64' }, os: { name: 'Linux' } },
    request: { url: 'https://a.test/p' },
    debug_meta: { images: [{ code_file: 'file:///~/a.js', debug_id: 'd' }] },
  })
})

it('shortens a Windows home, and leaves paths alone under a home of one character', () => {
  expect(shortenPath('C:\\Users\\ada\\app\\a.js', 'C:\\Users\\ada')).toBe('app:///~/app/a.js')
  expect(shortenPath('/app/a.js', '/')).toBe('/app/a.js')
})

// The two variables are read differently: `false` in the first still turns reports off, while
// `true` in the second doesn't.
it.each([
  [{ VARLO_NO_TELEMETRY: '0' }, false],
  [{ VARLO_NO_TELEMETRY: 'false' }, true],
  [{ DO_NOT_TRACK: 'true' }, false],
  [{ DO_NOT_TRACK: '1' }, true],
])('with %j reports are off: %s', (env, isOff) => {
  expect(telemetryDisabled(env)).toBe(isOff)
})
