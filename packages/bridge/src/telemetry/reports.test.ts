import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished, vi } from 'vitest'
import { serveHttp } from '../testing/httpServer'
import { reportError, setTelemetryMachine, startTelemetry } from './reports'

it('sends a scrubbed report to its address, and none once the person has turned them off', async () => {
  const received: string[] = []
  const server = await serveHttp(async (request, response) => {
    received.push(`${request.url}\n${await text(request)}`)
    response.end()
  })
  const listeners = process.listeners('uncaughtException')
  onTestFinished(() => {
    vi.unstubAllEnvs()
    for (const added of process.listeners('uncaughtException')) {
      if (!listeners.includes(added)) process.off('uncaughtException', added)
    }
  })
  const address = `${server.replace('//', '//key@')}/7`
  const failure = new Error('Could not open\n    at my-secret-plan.md:1:1')

  vi.stubEnv('DO_NOT_TRACK', '')
  for (const isOff of ['0', '1']) {
    vi.stubEnv('VARLO_NO_TELEMETRY', isOff)
    startTelemetry(address)
    setTelemetryMachine('member', 'machine')
    await reportError(failure)
  }
  expect(received).toHaveLength(1)
  expect(received[0]).toMatch(/^\/api\/7\/envelope\/\?.*sentry_key=key\b.*reports\.test\.ts.*"user":\{"id":"member"\}/s)
  expect(received[0]).not.toContain('secret-plan')
})
