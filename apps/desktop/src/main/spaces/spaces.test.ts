import { serveHttp } from '@varlo/bridge/testing/httpServer'
import { expect, it } from 'vitest'
import { APP_ORIGIN } from '../../shared/origins'
import { firstReachable } from './forward'
import { letAppFrame } from './letAppFrame'
import { SpaceForwards } from './spaceForwards'

const gateway = () =>
  serveHttp(({ url }, response) => {
    if (url !== '/silent') response.writeHead(url === '/view' ? 200 : Number(url?.slice(1))).end('The page')
  })

it('takes the first of eight addresses that serves the view', async () => {
  const base = await gateway()
  const [view, secure] = [`${base}/view`, `${base.replace('http', 'https')}/view`]
  expect(await firstReachable(['?', secure, `${base}/404`, `${base}/302`, `${base}/silent`, view], 1000)).toBe(view)
  expect(await firstReachable([...Array(8).fill(`${base}/404`), view])).toBeUndefined()
})

it('forwards a view, and frees only its pages for framing, until it is closed', async () => {
  const base = await gateway()
  const forwards = new SpaceForwards()
  await expect(forwards.open([`${base}/404`])).rejects.toThrow('unreachable')
  const url = await forwards.open([`${base}/view#ticket=t`])
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/view#ticket=t$/)
  expect(await (await fetch(url)).text()).toBe('The page')
  expect(forwards.frameHeaders(url, {})).toEqual({ 'Content-Security-Policy': [`frame-ancestors ${APP_ORIGIN}`] })
  expect(forwards.frameHeaders(`${base}/view`, {})).toBeUndefined()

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
  expect(letAppFrame(headers, 'app')).toEqual({ 'content-Security-policy': [rewritten], ETag: ['1'] })
})
