import { buildSurfaces, type Outcome, type Surfaces } from '../shell/surfaces'

/** The secrets of one run of the app and of the browser that it let in. */
export interface Pass {
  /** Goes with each call of a page. */
  page: string
  /** Comes with each answer: once the app has ended, another user's program may take its port. */
  app: string
}

export const NEW_ADDRESS = 'Open the address that `npm start` printed last, or run it again for a new one.'

export const CALLS = {
  path: '/call',
  pageHeader: 'varlo-page',
  appHeader: 'varlo-app',
  passKey: 'varlo.pass',
  unanswered: `The app has stopped, or was started anew. ${NEW_ADDRESS}`,
}

export const enterScript = (pass: Pass, startPath: string) =>
  `(${enter})(${JSON.stringify(CALLS.passKey)}, ${JSON.stringify(pass)}, ${JSON.stringify(startPath)})`
export const offerScript = (surfaces: Surfaces) =>
  `(${offer})(${JSON.stringify(surfaces)}, ${JSON.stringify(CALLS)}, ${buildSurfaces})`

// The functions below are sent to the browser as text: each must use nothing from outside its own body.

function enter(passKey: string, pass: Pass, startPath: string): void {
  try {
    localStorage.setItem(passKey, JSON.stringify(pass))
  } finally {
    location.replace(startPath)
  }
}

function offer(surfaces: Surfaces, calls: typeof CALLS, build: typeof buildSurfaces): void {
  const request = async (channel: string, args: unknown[]): Promise<Outcome> => {
    try {
      // Read for each call: another tab may have brought a new one.
      const pass: Partial<Pass> = JSON.parse(localStorage.getItem(calls.passKey) ?? '{}')
      const headers = { [calls.pageHeader]: pass.page ?? '' }
      const response = await fetch(calls.path, { method: 'POST', headers, body: JSON.stringify({ channel, args }) })
      if (response.headers.get(calls.appHeader) === pass.app) return await response.json()
    } catch {}
    return { error: calls.unanswered }
  }
  Object.assign(globalThis, Object.fromEntries(build(surfaces, { request, note() {}, onPush() {} })))
}
