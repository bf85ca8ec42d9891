import { once } from 'node:events'
import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { isRecord } from '@varlo/protocol'
import { expect, it, onTestFinished, vi } from 'vitest'
import { reportError, setTelemetryMachine, startTelemetry } from './reports'

it('sends a scrubbed report to its address, and none once the person has turned them off', async () => {
  const received: string[] = []
  const server = createServer(async (request, response) => {
    received.push(`${request.url}\n${await text(request)}`)
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const listeners = process.listeners('uncaughtException')
  onTestFinished(() => {
    server.close()
    vi.unstubAllEnvs()
    for (const added of process.listeners('uncaughtException')) {
      if (!listeners.includes(added)) process.off('uncaughtException', added)
    }
  })
  const place = server.address()
  const address = `http://key@127.0.0.1:${isRecord(place) && place.port}/7`
  const failure = new Error('Could not open\n    at my-secret-plan.md:1:1')

  vi.stubEnv('DO_NOT_TRACK', '')
  for (const isOff of ['0', '1']) {
    vi.stubEnv('VARLO_NO_TELEMETRY', isOff)
    startTelemetry(address)
    setTelemetryMachine('member', 'machine')
    await reportError(failure)
  }
  expect(received).toHaveLength(1)
  expect(received[0]).toMatch(/^\/api\/7\/envelope\/\?.*sentry_key=key\n.*"user":\{"id":"member"\}.*reports\.test\.ts/s)
  expect(received[0]).not.toContain('secret-plan')
})
