import type { Access, ActorRef, SpacePower } from '@varlo/protocol'
import { Queue } from '@varlo/protocol/queue'
import type { Outbox } from '../link/outbox'
import type { Machine } from '../sharing/machineRules'
import type { SpaceGateway } from './gateway'
import type { SpaceEndpoint, SpaceHost } from './spaceHost'

export type SpacesOption = {
  host: SpaceHost
  gateway: SpaceGateway
  /** Hears of failures in work that runs by itself. */
  onError(error: unknown): void
  /** 0 turns looking for Spaces off, but for the first look. */
  pollMs?: number
  renewBeforeMs?: number
  ticketTtlSeconds?: number
}

export type SpaceNeeds = SpacesOption & { outbox: Pick<Outbox, 'emit'>; machine: Machine }

export type SpaceViewGrant = { key: string; viewer: ActorRef; interactive: boolean; renewal?: NodeJS.Timeout }

/** One Space, from the room's wish to share it until its end. A later share of the same Space is another. */
export class SpaceShare {
  readonly views = new Map<string, SpaceViewGrant>()
  readonly actions = new Queue()
  /** Views and actions wait for this: first the set-up, later the latest reconnect. */
  ready: Promise<void> = Promise.resolve()
  isAnnounced = false
  isReconnecting = false
  hasEnded = false
  /** What the room was last told. */
  power: SpacePower = 'running'
  /** What Cua last said. `generation` counts its changes. */
  observed: SpacePower = 'running'
  generation = 0
  driver: ActorRef | undefined
  endpoint: SpaceEndpoint | undefined

  constructor(
    readonly spaceId: string,
    readonly spaceRef: string,
    readonly sharedBy: ActorRef,
    public access: Access,
  ) {
    this.driver = sharedBy
  }

  /** Its daemon, or why nothing may be done there now. Ask again after every wait. */
  reach(): SpaceEndpoint | 'space_not_shared' | 'space_stopped' | 'unreachable' {
    if (this.hasEnded) return 'space_not_shared'
    return this.power === 'running' ? (this.endpoint ?? 'unreachable') : 'space_stopped'
  }

  isDrivenBy({ memberId }: ActorRef): boolean {
    return this.driver?.memberId === memberId
  }
}
