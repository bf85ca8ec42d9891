import { parseJson } from '@varlo/protocol/json'
import { wellFormed } from '@varlo/protocol/wellFormed'
import type { Fetch } from '../../client/requests'
import { requestFailure } from '../../errors'
import { type BoardBody, type BoardEvent, readBoardBody } from './boardRecords'

export interface BoardPage {
  events: BoardEvent[]
  cursor?: string
}

/** The board over HTTP. Any answer is given back, whatever its status; getting none is an error. */
export class Board {
  constructor(
    readonly base: string,
    readonly channel: string,
    private readonly token: string | undefined,
    private readonly boardFetch: Fetch,
    private readonly signal: AbortSignal,
  ) {}

  get(path: string): Promise<BoardAnswer> {
    return this.#ask(this.base + path, { headers: this.#headers() })
  }

  post(path: string, body: object): Promise<BoardAnswer> {
    const headers = this.#headers({ 'content-type': 'application/json' })
    return this.#ask(this.base + path, { method: 'POST', headers, body: JSON.stringify(body) })
  }

  events(query: { last: '1' } | { after: string; wait: string }): Promise<BoardAnswer> {
    return this.get(`/events?${new URLSearchParams({ channel: this.channel, ...query })}`)
  }

  /** What has happened after a cursor, without waiting. `purpose` names the reading in its error. */
  async eventsAfter(after: string, purpose: string): Promise<BoardPage> {
    const answer = await this.events({ after, wait: '0' })
    if (!answer.isOk) throw answer.shortFailure(`/events ${purpose}`)
    return answer.page()
  }

  /** The body is left unread, for the caller to cut off at its limit. */
  download(attachmentId: string): Promise<Response> {
    const address = `${this.base}/attachments/${segment(attachmentId)}`
    return this.#send(address, { headers: this.#headers(), redirect: 'error' }, async (response) => response)
  }

  upload(bytes: Uint8Array, name: string, type: string): Promise<BoardAnswer> {
    const headers = this.#headers({ 'content-type': type, 'x-board-filename': segment(name) })
    return this.#ask(`${this.base}/attachments`, { method: 'POST', headers, body: new Uint8Array(bytes) })
  }

  /** The store is another service, and never gets the board's token. */
  putInStore(url: string, headers: Record<string, string>, bytes: Uint8Array): Promise<BoardAnswer> {
    return this.#ask(url, { method: 'PUT', headers, body: new Uint8Array(bytes), redirect: 'error' })
  }

  #headers(more: Record<string, string> = {}): Record<string, string> {
    return this.token ? { authorization: `Bearer ${this.token}`, ...more } : more
  }

  #ask(address: string, request: RequestInit): Promise<BoardAnswer> {
    return this.#send(address, request, async (response) => new BoardAnswer(response.status, await response.text()))
  }

  async #send<T>(address: string, request: RequestInit, read: (response: Response) => Promise<T>): Promise<T> {
    try {
      return await read(await this.boardFetch(address, { ...request, signal: this.signal }))
    } catch (cause) {
      throw new Error(`Could not reach Vercel Board: ${requestFailure(cause)}`, { cause })
    }
  }
}

export class BoardAnswer {
  constructor(
    readonly status: number,
    readonly text: string,
  ) {}

  get isOk(): boolean {
    return this.status >= 200 && this.status < 300
  }

  /** Asking again would get the same refusal. */
  get isPermanent(): boolean {
    return this.status >= 400 && !isRetryableHttpStatus(this.status)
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
    if (value === undefined) throw new Error(`Vercel Board did not answer with JSON (HTTP ${this.status})`)
    return readBoardBody(value)
  }

  page(): BoardPage {
    const { events = [], cursor } = this.body()
    return { events, cursor: cursor || undefined }
  }

  failure(request: string): Error {
    return new Error(`${this.shortFailure(request).message}: ${this.text}`)
  }

  shortFailure(request: string): Error {
    return new Error(`Vercel Board ${request} failed (HTTP ${this.status})`)
  }
}

export function isRetryableHttpStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500
}

export function segment(text: string): string {
  return encodeURIComponent(wellFormed(text))
}
