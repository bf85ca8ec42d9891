import { textOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { WebSocket } from 'ws'

const CALL_TIMEOUT_MS = 30_000

type Fields = Record<string, unknown>
export type HermesEvent = Fields & { type: string }
export type GatewayEvents = { onEvent(event: HermesEvent): void; onClose(): void }

/** The gateway did nothing. */
export class HermesRefusal extends Error {
  override name = 'HermesRefusal'

  constructor(readonly reason: string) {
    super(reason)
  }
}

/** The call went out, so the gateway may have acted. */
export class HermesNoAnswer extends Error {
  override name = 'HermesNoAnswer'
}

/** JSON-RPC with a gateway, over an open WebSocket. */
export class HermesConnection {
  private readonly pending = new Map<unknown, (outcome: Fields | Error) => void>()
  private lastId = 0

  constructor(
    private readonly socket: WebSocket,
    private readonly events: GatewayEvents,
  ) {
    socket.on('message', (data) => this.receive(parseJson(data.toString())))
    socket.on('close', () => {
      const closed = new HermesNoAnswer("Hermes's gateway closed the connection before it answered.")
      for (const settle of this.pending.values()) settle(closed)
      events.onClose()
    })
  }

  call(method: string, params: object, timeoutMs = CALL_TIMEOUT_MS): Promise<Fields> {
    if (this.socket.readyState !== WebSocket.OPEN) return Promise.reject(new HermesRefusal('not_sent'))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      const settle = (outcome: Fields | Error) => {
        clearTimeout(timer)
        this.pending.delete(id)
        if (outcome instanceof Error) reject(outcome)
        else resolve(outcome)
      }
      const timer = setTimeout(
        () => settle(new HermesNoAnswer(`Hermes's gateway didn't answer ${method}.`)),
        timeoutMs,
      ).unref()
      this.pending.set(id, settle)
      this.socket.send(JSON.stringify({ jsonrpc: '2.0', id, method, params }))
    })
  }

  close(): void {
    this.socket.terminate()
  }

  private receive(frame: unknown): void {
    const { id, method, params, error, result } = isRecord(frame) ? frame : {}
    const settle = method === undefined ? this.pending.get(id) : undefined
    if (settle) settle(error ? refusalOf(error) : isRecord(result) ? result : {})
    else if (method === 'event' && isRecord(params) && typeof params.type === 'string') {
      this.events.onEvent({ ...params, type: params.type })
    }
  }
}

function refusalOf(error: unknown): HermesRefusal {
  const { data, message } = isRecord(error) ? error : {}
  return new HermesRefusal(textOf(isRecord(data) && data.reason) ?? textOf(message) ?? 'refused')
}
