import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'

export interface TargetInfo {
  targetId: string
  type: string
}

export interface PausedRequest {
  requestId: string
  request: { url: string; urlFragment?: string }
  frameId: string
  resourceType: string
  redirectedRequestId?: string
  /** One of these two is there when it is paused for the second time, at its response. */
  responseStatusCode?: number
  responseErrorReason?: string
  responseHeaders?: { name: string; value: string }[]
}

/** As much of the browser's own messages as we read. */
interface Events {
  'Target.targetCreated': { targetInfo: TargetInfo }
  'Target.targetDestroyed': { targetId: string }
  'Target.targetCrashed': { targetId: string; status: string; errorCode: number }
  'Fetch.requestPaused': PausedRequest
  'Page.loadEventFired': object
  'Page.windowOpen': { url: string }
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Runtime.executionContextsCleared': object
  'Runtime.executionContextCreated': {
    context: { id: number; uniqueId: string; name: string; origin: string; auxData?: { frameId?: string } }
  }
}

export interface Results {
  'Browser.getVersion': { product: string; userAgent: string }
  'Browser.getWindowForTarget': { windowId: number; bounds: { windowState: string } }
  'Target.attachToTarget': { sessionId: string }
  'Fetch.getResponseBody': { body: string; base64Encoded: boolean }
  'Page.navigate': { errorText?: string }
  'Runtime.evaluate': { result: { value?: unknown }; exceptionDetails?: { exception?: { description?: string } } }
}

type Result<Method> = Method extends keyof Results ? Results[Method] : unknown

/** Speaks the DevTools protocol: JSON texts ended by a zero. They carry page content and tokens, so never log one. */
export class DevToolsPipe {
  private readonly events = new EventEmitter()
  private readonly waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>()
  private lastId = 0
  private isClosed = false

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    let unfinished = ''
    fromBrowser.setEncoding('utf8').on('data', (chunk: string) => {
      const [end = '', ...later] = chunk.split('\0')
      unfinished += end
      for (const next of later) {
        this.receive(unfinished)
        unfinished = next
      }
    })
    fromBrowser.on('close', () => this.close())
    for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => this.close())
  }

  send<Method extends string>(method: Method, params: object = {}, sessionId?: string): Promise<Result<Method>> {
    return new Promise((resolve, reject) => {
      if (this.isClosed) return reject(new Error('The browser has ended.'))
      this.waiting.set(++this.lastId, { resolve, reject })
      this.toBrowser.write(`${JSON.stringify({ id: this.lastId, method, params, sessionId })}\0`)
    })
  }

  /** For commands whose page or request may be gone by the time they arrive. */
  tell(method: string, params?: object, sessionId?: string): void {
    this.send(method, params, sessionId).catch(() => {})
  }

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): void {
    this.events.on(name, listener)
  }

  private receive(text: string): void {
    const { id, method, params, result, error } = JSON.parse(text)
    if (id === undefined) return void this.events.emit(method, params)
    const waiter = this.waiting.get(id)
    this.waiting.delete(id)
    if (error) waiter?.reject(new Error(error.message))
    else waiter?.resolve(result as never)
  }

  private close(): void {
    this.isClosed = true
    for (const { reject } of this.waiting.values()) reject(new Error('The browser has ended.'))
    this.waiting.clear()
  }
}
