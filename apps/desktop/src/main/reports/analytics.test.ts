import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { MainAnalytics } from './analytics'

it.each([
  ['at the first launch', undefined, true],
  ['when the file was cut off', '{"enabled":fal', false],
  ['when the choice is no yes or no', '{"enabled":"true","deviceId":"d"}', false],
  ['when only the id is lost', '{"enabled":true,"deviceId":""}', true],
])('shares usage %s: %s, %s', (_when, text, shares) => {
  const file = join(temporaryFolder(), 'analytics.json')
  if (text) writeFileSync(file, text)
  const start = () => new MainAnalytics({ key: '', host: '', file }).state()
  const first = start()
  expect(first).toEqual({ enabled: shares, deviceId: expect.stringMatching(/^[0-9a-f-]{36}$/) })
  expect(start()).toEqual(first)
})
