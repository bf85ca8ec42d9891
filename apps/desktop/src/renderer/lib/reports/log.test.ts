// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { nameBlobFrames, watchBlobScripts } from './blobScripts'
import { errorFields, format, log, recentLines } from './log'
import { logUncaught } from './uncaught'

const lastLine = () => recentLines().map(format).at(-1)

// Makes 401 lines, one more than are kept: the line with `count: 1` falls out and `count: 2`
// becomes the oldest.
it('keeps the latest 400 lines, without what may be private', () => {
  for (let count = 1; count <= 400; count++) log.debug('test', 'line', { count })
  log.info('test', 'sent to ana@example.com', {
    Email: 'x',
    gone: undefined,
    state: 'two words',
    long: 'ab '.repeat(99),
  })

  expect(recentLines()[0]?.fields).toEqual({ count: 2 })
  // `gone` was undefined and leaves no trace, while `Email` is refused by its name, whatever its
  // value. The 297 characters of `long` are cut to 120, which is `ab ` 40 times with its last
  // space.
  expect(lastLine()).toBe(`sent to [email] Email=[refused] state="two words" long="${'ab '.repeat(40)}"`)
})

/**
 * Sets no `name` of its own, so it inherits `Error`, and its type has to come from the
 * constructor.
 */
class RoomError extends Error {}

it.each([
  [new TypeError('x is not a function'), { type: 'TypeError', reason: 'x is not a function' }],
  [new RoomError('Ana wrote something'), { type: 'RoomError', reason: '(message not sent)' }],
  ['Failed to fetch', { type: 'string', reason: 'Failed to fetch' }],
])('logs of the error %s only what is safe', (error, fields) => {
  expect(errorFields(error)).toEqual(fields)
})

it('names the place of an uncaught error by its bundle, also in a script made from a blob', () => {
  let made = 0
  // Numbers the blobs in the order they are made: the script gets `blob:1` and the image `blob:2`.
  vi.stubGlobal('URL', Object.assign(class extends URL {}, { createObjectURL: () => `blob:${++made}` }))
  watchBlobScripts()
  logUncaught()
  const inBundle = new Function(
    'type',
    'URL.createObjectURL(new Blob([], { type }))\n//# sourceURL=varlo-room://app/assets/call.js',
  )
  inBundle('text/javascript')
  inBundle('image/png')

  const places = ['blob:1', 'blob:2', 'varlo-room://app/assets/index.js', ''].map((filename) => {
    window.dispatchEvent(new ErrorEvent('error', { filename, lineno: 3, colno: 7, message: 'Oops' }))
    return recentLines().at(-1)?.fields.where
  })
  expect(places).toEqual([
    'app:///blob/assets/call.js:3:7',
    'app:///blob/unknown:3:7',
    'assets/index.js:3:7',
    'unknown',
  ])

  const frames = [{ filename: 'blob:1' }, { filename: 'index.js' }]
  nameBlobFrames({ exception: { values: [{ stacktrace: { frames } }] } })
  expect(frames).toEqual([{ filename: 'app:///blob/assets/call.js', in_app: false }, { filename: 'index.js' }])
})
