import type { FoundSpace, SpaceAction, SpaceScreenshot } from '@varlo/protocol'

/** How one Space's daemon is reached. The token opens all of it, so it never leaves this computer. */
export type SpaceEndpoint = { url: string; token: string }
export type ViewerTicket = { ticket: string; expiresAt: number; viewerPath: string }
export type Principal = { id: string; name: string; kind: 'human' | 'agent' }
export type TicketRequest = { interactive: boolean; principal: Principal; ttlSeconds: number }

/** All that the bridge asks of whatever runs Spaces. */
export interface SpaceHost {
  list(): Promise<FoundSpace[]>
  connect(spaceRef: string): Promise<SpaceEndpoint>
  viewerTicket(endpoint: SpaceEndpoint, request: TicketRequest): Promise<ViewerTicket>
  act(endpoint: SpaceEndpoint, action: SpaceAction): Promise<SpaceScreenshot | undefined>
}

export class SpaceError extends Error {
  override name = 'SpaceError'

  constructor(
    readonly reason: 'unknown_space' | 'unreachable' | 'invalid_action' | 'cua_failed',
    message: string,
  ) {
    super(message)
  }
}

export function reasonOf(error: unknown): SpaceError['reason'] {
  return error instanceof SpaceError ? error.reason : 'cua_failed'
}

export function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || String(error)
}
