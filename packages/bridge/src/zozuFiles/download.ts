import type { ZozuFile } from '@varlo/protocol'
import { roomFetch } from '@varlo/room-host/local/roomFetch'
import { failureReason } from '../link/failureReason'
import { timeLimit } from '../timing/timeLimit'

const ZOZU_FILE_MAX_BYTES = 50 * 1024 * 1024
const DOWNLOAD_MS = 120_000

export class ZozuFileError extends Error {
  override name = 'ZozuFileError'
}

/** The bytes as they arrive. The address is a secret of the bridge, so no failure names it. */
export async function* downloadZozuFile({ name, size, url }: ZozuFile, signal?: AbortSignal) {
  const limit = timeLimit(DOWNLOAD_MS, signal)
  let bytesLeft = Math.min(ZOZU_FILE_MAX_BYTES, Math.max(0, size))
  try {
    const response = await roomFetch(url, { signal: limit.signal })
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
    for await (const chunk of response.body) {
      bytesLeft -= chunk.length
      if (bytesLeft < 0) throw new ZozuFileError(`${name} is larger than the room said.`)
      yield chunk
    }
  } catch (cause) {
    if (cause instanceof ZozuFileError) throw cause
    throw new ZozuFileError(`Couldn't download ${name} from the room: ${failureReason(cause)}`, { cause })
  } finally {
    limit.end()
  }
}
