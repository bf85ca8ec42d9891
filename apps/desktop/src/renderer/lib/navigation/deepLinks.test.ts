// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from 'vitest'

function loadPage() {
  vi.resetModules()
  return import('./deepLinks')
}

beforeEach(() => sessionStorage.clear())

it('keeps the newest link of each kind through a reload, until it is used', async () => {
  const first = await loadPage()
  first.receive({ kind: 'invite', token: 'older-token' })
  first.receive({ kind: 'invite', token: 'newer-token' })
  first.receive({ kind: 'open', path: ['team', 'tide', 'channel', 'general'] })

  const second = await loadPage()
  const open = { teamId: 'tide', path: ['channel', 'general'] }
  expect(second.pendingLinks()).toEqual({ invite: 'newer-token', open })
  second.clearInvite()
  expect((await loadPage()).pendingLinks()).toEqual({ open })
})

it('drops links of a wrong shape, whether sent or stored', async () => {
  sessionStorage.setItem('varlo.pendingInvite', 'short')
  sessionStorage.setItem('varlo.pendingOpen', '{"teamId":')
  const page = await loadPage()
  for (const link of [
    null,
    { kind: 'invite', token: 'has.a.dot.in.it' },
    { kind: 'open', path: ['crew', 'tide'] },
    { kind: 'open', path: ['team', 'tide', '..'] },
    { kind: 'open', path: ['team', 'tide', 'a', 'b', 'c', 'd', 'e'] },
  ]) {
    page.receive(link)
  }
  expect(page.pendingLinks()).toEqual({})
})
