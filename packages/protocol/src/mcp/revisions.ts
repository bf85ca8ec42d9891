import { VERSION } from '../version'

export const SERVER_INFO = { name: 'varlo-room', version: VERSION }

/** Its clients open with `server/discover` and describe themselves in every request. */
export const STATELESS_REVISION = '2026-07-28'

/** Their clients open with `initialize`. The newest comes first. */
export const HANDSHAKE_REVISIONS = ['2025-11-25', '2025-06-18', '2025-03-26']

export const CLIENT_INFO_META_KEY = 'io.modelcontextprotocol/clientInfo'

/** The stateless revision wants this in every result; earlier clients pass over it. */
export const COMPLETE = { resultType: 'complete' } as const

/** What a caller may list follows its scopes, which can change at any time. */
export const NOT_CACHED = { ...COMPLETE, ttlMs: 0, cacheScope: 'private' } as const

export function discovery(capabilities: object) {
  return {
    ...NOT_CACHED,
    protocolVersion: STATELESS_REVISION,
    supportedVersions: [STATELESS_REVISION, ...HANDSHAKE_REVISIONS],
    serverInfo: SERVER_INFO,
    capabilities,
    _meta: { 'io.modelcontextprotocol/serverInfo': SERVER_INFO },
  }
}

export function requestMeta(clientInfo: object, capabilities: object, revision = STATELESS_REVISION) {
  return {
    'io.modelcontextprotocol/protocolVersion': revision,
    [CLIENT_INFO_META_KEY]: clientInfo,
    'io.modelcontextprotocol/clientCapabilities': capabilities,
  }
}
