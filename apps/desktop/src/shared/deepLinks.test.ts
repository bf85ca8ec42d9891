import { expect, it } from 'vitest'
import { deepLinkFromArgv, parseDeepLink } from './deepLinks'

it.each([
  ['varlo-room://invite/abcd%2Defg?from=mail#top', { kind: 'invite', token: 'abcd-efg' }],
  ['varlo-room://open/team/t1//channel/c1/', { kind: 'open', path: ['team', 't1', 'channel', 'c1'] }],
  ['varlo-room://invite/seven77', undefined],
  ['varlo-room://invite/abcdefgh/more', undefined],
  ['varlo-room://invite/abcd%2Fefgh', undefined],
  ['varlo-room://invite/abcdefgh%', undefined],
  [`varlo-room://invite/abcdefgh?${'x'.repeat(2020)}`, undefined],
  ['varlo-room://open/team', undefined],
  ['varlo-room://open/team/1/2/3/4/5/6', undefined],
  ['varlo-room://open/room/t1', undefined],
  ['varlo-room://open/team/t%31', undefined],
  ['varlo-room://app/team/t1', undefined],
  ['https://invite/abcdefgh', undefined],
])('reads the link %s', (address, link) => {
  expect(parseDeepLink(address)).toEqual(link)
})

it('takes the first good link of a command line', () => {
  const args = ['--flag', 'varlo-room://invite/short', 'varlo-room://invite/abcdefgh', 'varlo-room://open/team/t1']
  expect(deepLinkFromArgv(args)).toEqual({ kind: 'invite', token: 'abcdefgh' })
})
