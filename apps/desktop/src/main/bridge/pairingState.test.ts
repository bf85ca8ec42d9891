import { expect, it } from 'vitest'
import { bridgeCommand } from './launchers'
import { pairRefusal, readPairing } from './pairingState'

const failing = (code: string) => () => {
  throw Object.assign(new Error(`${code} happened`), { code })
}

it.each([
  [() => '{"token":"t","machineId":"m"}', { status: 'paired', machineId: 'm' }, /already linked\. To replace/],
  [() => '{"token":"t"}', { status: 'paired', machineId: null }, /already linked\. To replace/],
  [() => '{"token":""}', { status: 'unpaired' }, /^$/],
  [() => '[]', { status: 'unpaired' }, /^$/],
  [failing('ENOENT'), { status: 'unpaired' }, /^$/],
  [failing('EACCES'), { status: 'unknown', error: 'EACCES happened' }, /^Couldn't check/],
  [() => 'null', { status: 'unknown', error: "bridge.json isn't a config" }, /^Couldn't check/],
  [
    () => '{',
    { status: 'unknown', error: expect.stringMatching(/^bridge.json isn't valid JSON \(.+\)$/) },
    /^Couldn't/,
  ],
])('reads pairing %#, and replaces it only when asked to', (read, status, refusal) => {
  const pairing = readPairing(read)
  expect(pairing).toEqual(status)
  expect(pairRefusal(pairing, false) ?? '').toMatch(refusal)
  expect(pairRefusal(pairing, true)).toBeUndefined()
})

it.each([
  [undefined, 'linux', 'varlo-bridge'],
  ["/Ana's/bin", 'darwin', "'/Ana'\\''s/bin/varlo-bridge'"],
  ['C:\\Ana’s\\bin', 'win32', "& 'C:\\Ana’’s\\bin\\varlo-bridge.cmd'"],
])('the bridge in %s on %s is typed as %s', (launchers, platform, command) => {
  expect(bridgeCommand(launchers, platform)).toBe(command)
})
