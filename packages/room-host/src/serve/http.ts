import { messageOf } from '@varlo/protocol/messageOf'
import type { Room } from '../room'
import { isSameSecret } from '../secrets'

// Arguments may be 16 MiB, and as JSON text they are longer.
export const MAX_BODY_BYTES = 24 * 1024 * 1024
// Bridges and command lines never sign their connection in. The longest that they send names ten thousand watches.
export const MAX_UNSIGNED_BYTES = 4 * 1024 * 1024

/** A request that the host itself turns away. */
export class HttpRefusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

export function failureResponse(room: Room, request: Request, error: unknown): Response {
  if (error instanceof HttpRefusal) {
    return Response.json({ code: error.code, message: error.message }, { status: error.status })
  }
  // Only the path's first word: the rest may be the address of a file, and the address is the right to read it.
  room.logFailure(`${request.method} /${new URL(request.url).pathname.split('/')[1]}`, error)
  return Response.json({ code: 'internal', message: messageOf(error) }, { status: 500 })
}

export function credential(request: Request, scheme: 'Bearer' | 'Convex'): string | undefined {
  const [given, value] = request.headers.get('authorization')?.split(' ') ?? []
  return given?.toLowerCase() === scheme.toLowerCase() ? value : undefined
}

export function requireOwner(room: Room, request: Request, scheme: 'Bearer' | 'Convex'): void {
  if (isSameSecret(credential(request, scheme) ?? '', room.options.secrets.ownerKey)) return
  throw new HttpRefusal(401, 'unauthenticated', "This needs the room's owner key.")
}

/** Without a credential it must be short: check first whether that one is good. */
export async function readBody(request: Request): Promise<Buffer<ArrayBuffer>> {
  const maxBytes = request.headers.has('authorization') ? MAX_BODY_BYTES : MAX_UNSIGNED_BYTES
  const chunks: Uint8Array[] = []
  for await (const chunk of limitedBody(request, maxBytes)) chunks.push(chunk)
  return Buffer.concat(chunks)
}

export async function readJson(request: Request): Promise<unknown> {
  const body = await readBody(request)
  try {
    return JSON.parse(body.toString())
  } catch {
    throw new HttpRefusal(400, 'invalid', 'The request must hold JSON.')
  }
}

export async function* limitedBody(request: Request, maxBytes: number): AsyncGenerator<Uint8Array> {
  let size = 0
  // Cancelling the rest would cut the connection before the refusal is out.
  for await (const chunk of request.body?.values({ preventCancel: true }) ?? []) {
    size += chunk.length
    if (size > maxBytes) throw new HttpRefusal(413, 'too_large', `The request is larger than ${maxBytes} bytes.`)
    yield chunk
  }
}

export function streamOf(source: AsyncIterable<Uint8Array>): ReadableStream<Uint8Array> {
  const chunks = source[Symbol.asyncIterator]()
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    async cancel() {
      await chunks.return?.()
    },
  })
}
