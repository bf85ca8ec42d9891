import { httpAction } from '../../_generated/server'
import { ANY_ORIGIN } from './answers'
import { pathSegment, readFileLink } from './fileLinks'

// Anything else could run script at the room's address if a browser showed it.
const SHOWN_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'application/pdf']
const MEDIA_TYPE = /^[\w.+-]+\/[\w.+-]+(;[ -~]*)?$/
const HOSTED_ANSWER_LIMIT_BYTES = 20_000_000

export const fileRoute = httpAction(async (ctx, request) => {
  const file = readFileLink(new URL(request.url).pathname, Date.now())
  const bytes = file && (await ctx.storage.get(file.storageId))
  if (!file || !bytes)
    return new Response('This file is gone, or its link has expired.', { status: 404, headers: ANY_ORIGIN })

  const range = rangeIn(request.headers.get('range'), bytes.size)
  const part = range ? bytes.slice(range.start, range.end) : bytes
  // Browsers follow this. Programs that don't, since it leads to another host, ask for pieces that fit.
  if (part.size > HOSTED_ANSWER_LIMIT_BYTES && !process.env.ROOM_IS_LOCAL) {
    const location = (await ctx.storage.getUrl(file.storageId)) ?? ''
    return new Response(null, { status: 302, headers: { ...ANY_ORIGIN, location } })
  }
  const disposition = !file.download && SHOWN_TYPES.includes(file.contentType) ? 'inline' : 'attachment'
  const headers = {
    ...ANY_ORIGIN,
    'content-type': MEDIA_TYPE.test(file.contentType) ? file.contentType : 'application/octet-stream',
    'content-length': String(part.size),
    'accept-ranges': 'bytes',
    ...(range && { 'content-range': `bytes ${range.start}-${range.end - 1}/${bytes.size}` }),
    'content-disposition': `${disposition}; filename*=UTF-8''${pathSegment(file.name)}`,
    'x-content-type-options': 'nosniff',
    'cache-control': 'private, max-age=600',
  }
  return new Response(part, { status: range ? 206 : 200, headers })
})

/** One range with a start. Any other is answered with the whole file, which every client must expect. */
function rangeIn(header: string | null, size: number): { start: number; end: number } | undefined {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(header ?? '') ?? []
  const start = Number(first)
  const end = last ? Math.min(Number(last) + 1, size) : size
  return start < end ? { start, end } : undefined
}
