import { gunzipSync } from 'node:zlib'
import { JoinRequest, WrappedJoinRequest, WrappedJoinRequest_Compression } from '@livekit/protocol'

const MAX_REQUEST_BYTES = 1024 * 1024

/** Throws at anything else. */
export function readJoinRequest(parameter: string): JoinRequest {
  const { joinRequest, compression } = WrappedJoinRequest.fromBinary(Buffer.from(parameter, 'base64url'))
  const isZipped = compression === WrappedJoinRequest_Compression.GZIP
  return JoinRequest.fromBinary(
    isZipped ? gunzipSync(joinRequest, { maxOutputLength: MAX_REQUEST_BYTES }) : joinRequest,
  )
}
