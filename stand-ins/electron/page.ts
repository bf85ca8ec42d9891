// Functions that run in the page: each must use nothing from outside its own body.

export const BINDING = 'electronToMain'
const INBOX = 'electron stand-in'

/** The preload script runs before the page's own, in the top frame only, with the two modules that a sandbox has. */
export function preloadScript(source: string, args: string[]): string {
  const require = `(${buildModule})(toMain, ${JSON.stringify(INBOX)})`
  const process = `{ argv: ${JSON.stringify(args)}, platform: 'linux', contextIsolated: true, sandboxed: true }`
  const preload = `((require, process, module, exports) => {${source}\n})(${require}, ${process}, { exports: {} }, {})`
  return `{
    const toMain = globalThis.${BINDING}
    delete globalThis.${BINDING}
    if (window === top && toMain) { (${watchPage})(toMain, ${JSON.stringify(INBOX)}); ${preload} }
  }`
}

export function deliver(...message: unknown[]): string {
  return `globalThis[Symbol.for('${INBOX}')]?.(...${JSON.stringify(message)})`
}

export function deliverCapture(granted: object | null): string {
  return `globalThis[Symbol.for('${INBOX} capture')]?.(${JSON.stringify(granted)})`
}

type ToMain = (text: string) => void

function buildModule(toMain: ToMain, inbox: string) {
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  const listeners: { channel: string; listener: (...args: unknown[]) => void }[] = []
  const send = (message: object) => toMain(JSON.stringify(message))
  let lastId = 0
  Object.defineProperty(globalThis, Symbol.for(inbox), {
    value(kind: 'answer' | 'push', key: number & string, given: unknown[] & { result?: unknown; error?: string }) {
      if (kind === 'push') for (const { channel, listener } of listeners) channel === key && listener({}, ...given)
      else if (given.error === undefined) waiting.get(key)?.resolve(given.result)
      else waiting.get(key)?.reject(new Error(given.error))
    },
  })
  const ipcRenderer = {
    invoke(channel: string, ...args: unknown[]) {
      send({ id: ++lastId, channel, args })
      return new Promise((resolve, reject) => waiting.set(lastId, { resolve, reject }))
    },
    send: (channel: string, ...args: unknown[]) => send({ channel, args }),
    on: (channel: string, listener: () => void) => listeners.push({ channel, listener }),
  }
  // Whatever crosses between preload script and page is copied; only functions and promises stay in touch.
  const cross = (value: unknown): unknown => {
    if (typeof value === 'function') return (...args: unknown[]) => cross(value(...args.map(cross)))
    if (value instanceof Promise) return value.then(cross, (error) => Promise.reject(new Error(error.message)))
    if (Array.isArray(value)) return value.map(cross)
    if (value?.constructor !== Object) return structuredClone(value)
    return Object.freeze(Object.fromEntries(Object.entries(value).map(([name, member]) => [name, cross(member)])))
  }
  const contextBridge = {
    exposeInMainWorld(name: string, api: unknown) {
      if (name in globalThis) throw new Error(`Cannot bind an API on top of an existing property on the window object`)
      Object.defineProperty(globalThis, name, { value: cross(api), enumerable: true })
    },
  }
  return (name: string) => {
    if (name !== 'electron') throw new Error(`module not found: ${name}`)
    return { contextBridge, ipcRenderer }
  }
}

/** What the debugging pipe doesn't tell: windows and pages that need no request, right clicks, and captures of the screen. */
function watchPage(toMain: ToMain, inbox: string): void {
  const send = (message: object) => toMain(JSON.stringify(message))
  Object.assign(MediaDevices.prototype, {
    async getDisplayMedia(wanted?: DisplayMediaStreamOptions): Promise<MediaStream> {
      const granted = await new Promise<{ audio?: string } | null>((resolve) => {
        Object.defineProperty(globalThis, Symbol.for(`${inbox} capture`), { value: resolve, configurable: true })
        send({ captures: { videoRequested: wanted?.video !== false, audioRequested: Boolean(wanted?.audio) } })
      })
      if (!granted) throw new DOMException('Error starting capture', 'AbortError')
      // Only Windows gives a computer's own sound away.
      if (granted.audio) throw new DOMException('Could not start audio source', 'NotReadableError')
      const canvas = document.createElement('canvas')
      setInterval(() => canvas.getContext('2d')?.fillRect(0, 0, 9, 9), 200)
      return canvas.captureStream()
    },
  })
  // What the app refuses never opens. Here it would for a moment, in which a busy browser can hold up the page for good.
  window.open = (address = 'about:blank') => {
    send({ opens: new URL(address, location.href).href })
    return null
  }
  addEventListener('click', (event) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement)
    if (!link || event.defaultPrevented || /^https?:$/.test(link.protocol)) return
    event.preventDefault()
    send({ navigates: link.href })
  })
  addEventListener('contextmenu', ({ target, defaultPrevented }) => {
    const isEditable = target instanceof HTMLElement && target.matches(':read-write')
    if (!defaultPrevented) send({ menu: { isEditable, selectionText: String(getSelection()) } })
  })
}
