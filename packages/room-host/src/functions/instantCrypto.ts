import { createHash, createHmac, timingSafeEqual, webcrypto } from 'node:crypto'

type Named = string | { name: string }
type HmacKey = { type: 'secret'; algorithm: { name: 'HMAC'; hash: { name: string } } }

const keyBytes = new WeakMap<HmacKey, Buffer>()

/** Web Crypto for queries and mutations. The real one answers on a later turn of the event loop, which they never see. */
export const instantCrypto = {
  getRandomValues: webcrypto.getRandomValues.bind(webcrypto),
  randomUUID: webcrypto.randomUUID.bind(webcrypto),
  subtle: {
    async digest(hash: Named, data: webcrypto.BufferSource): Promise<ArrayBuffer> {
      return Uint8Array.from(createHash(nodeName(hash)).update(bytesOf(data)).digest()).buffer
    },

    async importKey(
      format: string,
      data: webcrypto.BufferSource,
      algorithm: { name: string; hash: Named },
    ): Promise<HmacKey> {
      if (format !== 'raw' || algorithm.name !== 'HMAC') {
        throw new Error('Queries and mutations can import only raw HMAC keys: use an action.')
      }
      const key: HmacKey = { type: 'secret', algorithm: { name: 'HMAC', hash: { name: nameOf(algorithm.hash) } } }
      keyBytes.set(key, Buffer.from(bytesOf(data)))
      return key
    },

    async sign(_algorithm: Named, key: HmacKey, data: webcrypto.BufferSource): Promise<ArrayBuffer> {
      return Uint8Array.from(hmac(key, data)).buffer
    },

    async verify(
      _algorithm: Named,
      key: HmacKey,
      signature: webcrypto.BufferSource,
      data: webcrypto.BufferSource,
    ): Promise<boolean> {
      const expected = hmac(key, data)
      return expected.length === signature.byteLength && timingSafeEqual(expected, bytesOf(signature))
    },
  },
}

function hmac(key: HmacKey, data: webcrypto.BufferSource): Buffer {
  const bytes = keyBytes.get(key)
  if (!bytes) throw new Error('This key was not imported in a query or mutation.')
  return createHmac(nodeName(key.algorithm.hash), bytes).update(bytesOf(data)).digest()
}

function nameOf(algorithm: Named): string {
  return typeof algorithm === 'string' ? algorithm : algorithm.name
}

function nodeName(hash: Named): string {
  return nameOf(hash).replace('-', '').toLowerCase()
}

function bytesOf(data: webcrypto.BufferSource): Uint8Array {
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : new Uint8Array(data)
}
