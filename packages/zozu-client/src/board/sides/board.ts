import { parseJson } from '@varlo/protocol/json'
import { wellFormed } from '@varlo/protocol/wellFormed'
import type { Fetch } from '../../client/requests'
import { requestFailure } from '../../errors'
import { type BoardBody, type BoardEvent, readBoardBody } from './boardRecords'
import { timeForBytes, withinLimit } from './timeLimit'

export interface BoardPage {
  events: BoardEvent[]
  cursor?: string
}

/** Whatever fails on the board's side. Its `details` may differ each time, such as the number of a request. */
export class BoardError extends Error {
  constructor(
    readonly gist: string,
    details = '',
    options?: ErrorOptions,
  ) {
    super(gist + details, options)
  }
}

/** The board over HTTP. Any answer is given back, whatever its status; getting none in time is an error. */
export class Board {
  constructor(
    readonly base: string,
    readonly channel: string,
    private readonly token: string | undefined,
    private readonly boardFetch: Fetch,
    private readonly signal: AbortSignal,
    private readonly answerWaitMs: number,
  ) {}

  get(path: string): Promise<BoardAnswer> {
    return this.#ask(this.base + path, { headers: this.#headers() })
  }

  post(path: string, body: object): Promise<BoardAnswer> {
    const headers = this.#headers({ 'content-type': 'application/json' })
    return this.#ask(this.base + path, { method: 'POST', headers, body: JSON.stringify(body) })
  }

  events(query: { last: '1' } | { after: string; wait: string }): Promise<BoardAnswer> {
    const address = `${this.base}/events?${new URLSearchParams({ channel: this.channel, ...query })}`
    const heldMs = 'wait' in query ? Number(query.wait) * 1000 : 0
    const limitMs = heldMs > 0 ? heldMs + this.answerWaitMs / 3 : this.answerWaitMs
    return this.#ask(address, { headers: this.#headers() }, limitMs)
  }

  /** What has happened after a cursor. `reading` names it in its error. */
  async eventsAfter(after: string, reading: string, waitSec = 0): Promise<BoardPage> {
    const answer = await this.events({ after, wait: String(waitSec) })
    if (!answer.isOk) throw answer.shortFailure(reading)
    return answer.page()
  }

  /** The body is left to `read`, for the caller to cut off at its limit. */
  download<T>(attachmentId: string, size: number, read: (response: Response) => Promise<T>): Promise<T> {
    const address = `${this.base}/attachments/${segment(attachmentId)}`
    return withinLimit(this.signal, this.answerWaitMs + timeForBytes(size), async (signal) => {
      const request: RequestInit = { headers: this.#headers(), redirect: 'error', signal }
      return read(await this.boardFetch(address, request).catch(failAsUnreachable))
    })
  }

  upload(bytes: Uint8Array, name: string, type: string): Promise<BoardAnswer> {
    const headers = this.#headers({ 'content-type': type, 'x-board-filename': segment(name) })
    return this.#sendFile(`${this.base}/attachments`, { method: 'POST', headers }, bytes)
  }

  /** The store is another service, and never gets the board's token. */
  putInStore(url: string, headers: Record<string, string>, bytes: Uint8Array): Promise<BoardAnswer> {
    return this.#sendFile(url, { method: 'PUT', headers, redirect: 'error' }, bytes)
  }

  #headers(more: Record<string, string> = {}): Record<string, string> {
    return this.token ? { authorization: `Bearer ${this.token}`, ...more } : more
  }

  #sendFile(address: string, request: RequestInit, bytes: Uint8Array): Promise<BoardAnswer> {
    const limitMs = this.answerWaitMs + timeForBytes(bytes.length)
    return this.#ask(address, { ...request, body: new Uint8Array(bytes) }, limitMs)
  }

  #ask(address: string, request: RequestInit, limitMs = this.answerWaitMs): Promise<BoardAnswer> {
    const answer = withinLimit(this.signal, limitMs, async (signal) => {
      const response = await this.boardFetch(address, { ...request, signal })
      return new BoardAnswer(response.status, await response.text())
    })
    return answer.catch(failAsUnreachable)
  }
}

function failAsUnreachable(cause: unknown): never {
  throw new BoardError(`Could not reach Vercel Board: ${requestFailure(cause)}`, '', { cause })
}

export class BoardAnswer {
  constructor(
    readonly status: number,
    readonly text: string,
  ) {}

  get isOk(): boolean {
    return this.status >= 200 && this.status < 300
  }

  /** Asking again would get the same refusal. Without a valid token everything is refused, until there is a new one. */
  get isPermanent(): boolean {
    return this.status >= 400 && this.status !== 401 && !isRetryableHttpStatus(this.status)
  }

  /** A gateway can fail after the board has acted, so these say as little as no answer at all. */
  get isUncertain(): boolean {
    return this.status === 408 || this.status >= 500
  }

  get isNotOffered(): boolean {
    return [404, 405, 501].includes(this.status)
  }

  get saysMessageIsGone(): boolean {
    return this.status === 404 || (this.status === 400 && this.text.includes('message_deleted'))
  }

  body(): BoardBody {
    const value = parseJson(this.text)
    if (value === undefined) throw new BoardError(`Vercel Board did not answer with JSON (HTTP ${this.status})`)
    return readBoardBody(value)
  }

  page(): BoardPage {
    const { events = [], cursor } = this.body()
    return { events, cursor: cursor || undefined }
  }

  failure(request: string): BoardError {
    return new BoardError(this.shortFailure(request).gist, `: ${this.text}`)
  }

  shortFailure(request: string): BoardError {
    return new BoardError(`Vercel Board ${request} failed (HTTP ${this.status})`)
  }
}

export function isRetryableHttpStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500
}

export function segment(text: string): string {
  return encodeURIComponent(wellFormed(text))
}
