import { expect, it } from 'vitest'
import { readAppMessage } from './browserFrameMessage'

const CONNECT = { type: 'connect', embedUrl: 'https://vm-1.hyperbeam.com/a?b', ticket: 't', volume: 0 }

it.each([
  [{}, CONNECT],
  [{ embedUrl: 'https://example.com/vm.hyperbeam.com/' }, 'bad-connect'],
  [{ embedUrl: 'https://vm.hyperbeam.com.example.com/' }, 'bad-connect'],
  [{ embedUrl: 'http://vm.hyperbeam.com/' }, 'bad-connect'],
  [{ volume: '1' }, 'bad-connect'],
  [{ type: 'volume', volume: 1.5 }, null],
  [{ source: 'someone-else' }, null],
])('the frame reads a connect with %j as %j', (change, expected) => {
  expect(readAppMessage({ source: 'varlo-room', ...CONNECT, ...change })).toEqual(expected)
})
