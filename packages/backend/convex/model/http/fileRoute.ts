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

  if (bytes.size > HOSTED_ANSWER_LIMIT_BYTES && !process.env.ROOM_IS_LOCAL) {
    const location = (await ctx.storage.getUrl(file.storageId)) ?? ''
    return new Response(null, { status: 302, headers: { ...ANY_ORIGIN, location } })
  }
  const disposition = !file.download && SHOWN_TYPES.includes(file.contentType) ? 'inline' : 'attachment'
  const headers = {
    ...ANY_ORIGIN,
    'content-type': MEDIA_TYPE.test(file.contentType) ? file.contentType : 'application/octet-stream',
    'content-length': String(bytes.size),
    'content-disposition': `${disposition}; filename*=UTF-8''${pathSegment(file.name)}`,
    'x-content-type-options': 'nosniff',
    'cache-control': 'private, max-age=600',
  }
  return new Response(bytes, { headers })
})
