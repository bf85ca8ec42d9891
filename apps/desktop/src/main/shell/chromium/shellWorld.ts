/** The shell's own scripts run beside the page's, in a world that the page can't see into. */
export const SHELL_WORLD = 'varlo-shell'
export const SHELL_BINDING = 'varloShellEvent'
export const BANNER_WORKER_PATH = '/shell/banners.js'

export type ShellWorldEvent =
  | { type: 'lock-screen' | 'unlock-screen' }
  | { type: 'notificationclick' | 'notificationclose'; id: string; action: string }

interface BannerLook {
  id: string
  title: string
  body: string
  silent: boolean
  buttons: string[]
  icon?: string
}

declare class IdleDetector extends EventTarget {
  screenState: 'locked' | 'unlocked' | null
  userState: 'active' | 'idle' | null
  start(options?: { threshold: number; signal: AbortSignal }): Promise<void>
}

const BANNER_CHANNEL = 'varlo-banners'

export const SHELL_WORLD_SCRIPT = `(${watchComputer})('${SHELL_BINDING}', '${BANNER_CHANNEL}')`

// Only a service worker's banners may have buttons, and only it hears their clicks.
export const BANNER_WORKER_SCRIPT = `
const channel = new BroadcastChannel('${BANNER_CHANNEL}')
for (const type of ['notificationclick', 'notificationclose']) {
  addEventListener(type, ({ notification, action }) => {
    channel.postMessage({ type, id: notification.tag, action })
    notification.close()
  })
}`

export const copyScript = (text: string) => `(${copy})(${JSON.stringify(text)})`
export const idleScript = (seconds: number) => `(${readIdleState})(${seconds})`
export const showBannerScript = (look: BannerLook) =>
  `(${showBanner})('${BANNER_WORKER_PATH}', ${JSON.stringify(look)})`
export const closeBannerScript = (id: string) => `(${closeBanner})('${BANNER_WORKER_PATH}', ${JSON.stringify(id)})`

// The functions below are sent to the browser as text: each must use nothing from outside its own body.

function watchComputer(binding: string, bannerChannel: string): void {
  if (window !== top || !isSecureContext) return
  const report = (event: ShellWorldEvent) => Reflect.get(globalThis, binding)(JSON.stringify(event))
  new BroadcastChannel(bannerChannel).onmessage = ({ data }) => report(data)

  const detector = new IdleDetector()
  let wasLocked = false
  detector.addEventListener('change', () => {
    const isLocked = detector.screenState === 'locked'
    if (isLocked !== wasLocked) report({ type: isLocked ? 'lock-screen' : 'unlock-screen' })
    wasLocked = isLocked
  })
  detector.start().catch(() => {})
}

async function readIdleState(seconds: number): Promise<string | null> {
  const detector = new IdleDetector()
  const asking = new AbortController()
  await detector.start({ threshold: seconds * 1000, signal: asking.signal })
  const state = detector.screenState === 'locked' ? 'locked' : detector.userState
  asking.abort()
  return state
}

function copy(text: string): boolean {
  const fill = (event: ClipboardEvent) => {
    event.stopImmediatePropagation()
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
  }
  addEventListener('copy', fill, true)
  const isCopied = document.execCommand('copy')
  removeEventListener('copy', fill, true)
  return isCopied
}

async function showBanner(workerPath: string, { id, title, buttons, ...look }: BannerLook): Promise<void> {
  const registration = await navigator.serviceWorker.register(workerPath)
  while (!registration.active) await new Promise((resolve) => setTimeout(resolve, 20))
  const options = { ...look, tag: id, actions: buttons.map((title, index) => ({ title, action: String(index) })) }
  await registration.showNotification(title, options)
}

async function closeBanner(workerPath: string, id: string): Promise<void> {
  const registration = await navigator.serviceWorker.getRegistration(workerPath)
  for (const banner of (await registration?.getNotifications({ tag: id })) ?? []) banner.close()
}
