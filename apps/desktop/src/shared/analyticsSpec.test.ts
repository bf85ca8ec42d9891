import { expect, it } from 'vitest'
import { scrubEvent } from './analyticsSpec'

const TEAM = 'abcd1234'

it.each<[string, Record<string, unknown>, object | undefined]>([
  ['$pageview', {}, undefined],
  ['constructor', {}, undefined],
  ['app_launched', { app_version: '1.2.3-TEST.1', platform: 'freebsd' }, { app_version: '1.2.3-TEST.1' }],
  ['app_launched', { app_version: '1.2.3 of Ana', arch: 'x64' }, { arch: 'x64' }],
  ['team_opened', { team_count: 2.5, team_id: 'Tidewater' }, {}],
  ['team_opened', { team_count: 0, team_id: TEAM }, { team_count: 0, team_id: TEAM }],
  ['call_joined', { harness: 'codex', $current_url: '/', $os: 'Linux', $geoip_disable: false }, { $os: 'Linux' }],
  ['$identify', { $set: { email: 'ana@example.com', $os: 'Linux' }, $set_once: 'Ana' }, { $set: { $os: 'Linux' } }],
  [
    '$snapshot',
    { $snapshot_data: [{ type: 4, data: { href: '/a?code=1#b' } }], $snapshot_bytes: 'Ana' },
    { $snapshot_data: [{ type: 4, data: { href: '/a' } }] },
  ],
])('of %s with %j only what the table allows is left', (event, properties, left) => {
  expect(scrubEvent({ event, properties })?.properties).toEqual(left && { ...left, $geoip_disable: true })
})

it('cuts what is said of the person beside the properties', () => {
  const scrubbed = scrubEvent({ event: 'signed_in', $set: 'Ana', $set_once: { $initial_os: 'Linux', name: 'Ana' } })
  expect([scrubbed?.$set, scrubbed?.$set_once]).toEqual([{}, { $initial_os: 'Linux' }])
})
