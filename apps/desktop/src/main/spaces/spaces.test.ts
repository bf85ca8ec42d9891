import { serveHttp } from '@varlo/bridge/testing/httpServer'
import { expect, it } from 'vitest'
import { APP_ORIGIN } from '../../shared/origins'
import type { ResponseHeaders } from '../shell/desktopShell'
import { firstReachable } from './forward'
import { letAppFrame } from './letAppFrame'
import { SpaceForwards } from './spaceForwards'

const VIEW = `/v/${'k'.repeat(32)}/viewer/`

/** Serves every page, but answers with a number where a view's query names one. */
const gateway = () =>
  serveHttp(({ url = '' }, response) => {
    const [, status = '200'] = url.split('?')
    if (status !== 'silent') response.writeHead(Number(status)).end('The page')
  })

it('takes the first of eight addresses that serves the view', async () => {
  const base = `${await gateway()}${VIEW}`
  const secure = base.replace('http', 'https')
  expect(await firstReachable(['?', secure, `${base}?404`, `${base}?302`, `${base}?silent`, base], 1000)).toBe(base)
  expect(await firstReachable([...Array(8).fill(`${base}?404`), base])).toBeUndefined()
})

it.each([
  '/any/path',
  `${VIEW}../../../any/path`,
  `${VIEW}%2e%2e/%2e%2e/../any/path`,
  `${VIEW}..%2f..%2fany`,
  `${VIEW}\\..\\..\\..\\any`,
  VIEW.replace('viewer', 'cua.env.v1.ComputerService'),
  '/v/short/viewer/',
])('asks nothing of a port for %s, which is no view', async (path) => {
  let asked = 0
  const base = await serveHttp((_request, response) => void response.end(`${++asked}`))
  expect(await firstReachable([base + path])).toBeUndefined()
  expect(asked).toBe(0)
})

it('forwards a view, and frees only its pages for framing, until it is closed', async () => {
  const base = await gateway()
  const forwards = new SpaceForwards()
  await expect(forwards.open([`${base}${VIEW}?404`])).rejects.toThrow('unreachable')
  const url = await forwards.open([`${base}${VIEW}#ticket=t`])
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/v\/k+\/viewer\/#ticket=t$/)
  expect(await (await fetch(url)).text()).toBe('The page')
  expect(policiesOf(forwards.frameHeaders(url, {}))).toEqual([expect.stringMatching(`frame-ancestors ${APP_ORIGIN}$`)])
  expect(forwards.frameHeaders(`${base}${VIEW}`, {})).toBeUndefined()

  await forwards.close(url)
  await forwards.close(url)
  await expect(fetch(url)).rejects.toThrow()
  expect(forwards.frameHeaders(url, {})).toBeUndefined()
})

it.each([
  ["a b; FRAME-ANCESTORS 'none';; c; frame-ancestors", 'a b; frame-ancestors app; c'],
  ['a b; frame-ancestors-x y;', 'a b; frame-ancestors-x y; frame-ancestors app'],
])('rewrites the policy %s', (policy, rewritten) => {
  const headers = { 'x-FRAME-options': ['DENY'], 'content-Security-policy': [policy], ETag: ['1'] }
  const given = letAppFrame(headers, 'app')
  expect(given).toMatchObject({ ETag: ['1'] })
  expect(given).not.toHaveProperty('x-FRAME-options')
  expect(policiesOf(given)[0]).toBe(rewritten)
})

function policiesOf(headers: ResponseHeaders = {}): string[] {
  return headers['Content-Security-Policy'] ?? []
}
