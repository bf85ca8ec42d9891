import { createReadStream } from 'node:fs'
import { FILE_CHUNK_BYTES } from '../files'
import type { Room } from '../room'
import { FILES_TABLE } from '../store/schema'
import { HttpRefusal, limitedBody, streamOf } from './http'

const MAX_UPLOAD_BYTES = 1024 * 1024 * 1024

export async function receiveUpload({ files, engine, options }: Room, request: Request): Promise<Response> {
  const storageId = files.useUploadToken(new URL(request.url).searchParams.get('token') ?? '', options.clock.now())
  if (!storageId)
    throw new HttpRefusal(401, 'unauthenticated', 'This upload address is used or too old: ask for a new one.')
  // As on a hosted deployment, null for an upload that came without one.
  const contentType = request.headers.get('content-type') || null
  await files.save(storageId, limitedBody(request, MAX_UPLOAD_BYTES), (facts) =>
    engine.write((transaction) => transaction.insert(FILES_TABLE, { ...facts, contentType }, storageId)),
  )
  return Response.json({ storageId })
}

export async function sendFile({ files, engine }: Room, request: Request): Promise<Response> {
  const id = files.idAt(new URL(request.url).pathname)
  const facts = id && (await engine.read((transaction) => files.facts(transaction, id)))
  if (!facts) throw new HttpRefusal(404, 'not_found', "There's no such file.")
  const headers = {
    'content-type': facts.contentType ?? 'application/octet-stream',
    'content-length': String(facts.size),
    'x-content-type-options': 'nosniff',
    'content-security-policy': 'sandbox',
  }
  if (request.method === 'HEAD') return new Response(null, { headers })
  return new Response(streamOf(createReadStream(files.pathOf(id), { highWaterMark: FILE_CHUNK_BYTES })), { headers })
}
