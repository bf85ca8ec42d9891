import {
  accessRank,
  type FoundSpace,
  type MachineLimits,
  minAccess,
  type Received,
  type ReceivedMessage,
} from '@varlo/protocol'
import type { Outbox } from '../link/outbox'
import { allowedAccess } from '../sharing/machineRules'
import type { BridgePart } from '../sharing/part'
import { runAction } from './actions'
import { followAddress, followPower } from './power'
import { reasonOf } from './spaceHost'
import { type SpaceNeeds, SpaceShare } from './spaceShare'
import { closeViews, openView } from './views'

const DISCOVERY_MS = 30_000

type SpaceMessage = Extract<ReceivedMessage, { spaceId: string }>
type EndReason = 'stopped' | 'gone' | 'bridge_stopped'

/** For a bridge without Cua. It says so to a share, and so no other message can follow. */
export async function refuseSpaces(outbox: Outbox, { type, spaceId }: SpaceMessage): Promise<void> {
  if (type === 'share_space') await outbox.emit({ type: 'space_share_failed', spaceId, reason: 'spaces_unavailable' })
}

/** The Spaces of this computer: which there are, which are shared, and who drives each. */
export class SpaceSharing implements BridgePart {
  private readonly shared = new Map<string, SpaceShare>()
  private found: FoundSpace[] = []
  private reported = ''
  private listing: Promise<void> | undefined
  private poll: NodeJS.Timeout | undefined
  private isClosed = false

  constructor(private readonly needs: SpaceNeeds) {}

  /** Never fails: terminals and threads don't need the gateway. */
  async start(): Promise<void> {
    const { gateway, onError, pollMs = DISCOVERY_MS } = this.needs
    try {
      await gateway.start()
      if (this.isClosed) return await gateway.stop()
      if (pollMs > 0) this.poll ??= setInterval(() => this.discover().catch(onError), pollMs).unref()
      // Not waited for: Cua may take long, or hang.
      this.discover().catch(onError)
    } catch (error) {
      onError(error)
    }
  }

  /** Whatever takes access away is done when this returns. What needs Cua is only begun, so it never delays that. */
  async receive(message: SpaceMessage, isSharing: boolean): Promise<void> {
    const { needs } = this
    const { spaceId } = message
    const space = this.shared.get(spaceId)
    switch (message.type) {
      case 'share_space':
        if (!isSharing) return needs.outbox.emit({ type: 'space_share_failed', spaceId, reason: 'sharing_stopped' })
        return space ? undefined : this.share(message)
      case 'open_space_view': {
        if (isSharing && space) return void openView(needs, space, message).catch(needs.onError)
        const reason = isSharing ? 'space_not_shared' : 'sharing_stopped'
        return needs.outbox.emit({ type: 'space_view_failed', spaceId, viewId: message.viewId, reason })
      }
      case 'space_action': {
        if (isSharing && space)
          return void space.actions.run(() => runAction(needs, space, message)).catch(needs.onError)
        const { actionId } = message
        return needs.outbox.emit({
          type: 'space_action_result',
          spaceId,
          actionId,
          ok: false,
          error: 'space_not_shared',
        })
      }
      case 'unshare_space':
        return space && this.end(space, 'stopped')
      case 'change_space_access':
        return space && this.changeAccess(space, message.access)
      case 'space_driver_changed':
        return space && this.changeDriver(space, message)
      case 'close_space_view':
        return space && closeViews(needs, space, (_view, viewId) => viewId === message.viewId)
      default:
        return message satisfies never
    }
  }

  limitsChanged({ mostOpenAccess }: MachineLimits): void {
    for (const space of this.shared.values()) {
      if (minAccess(space.access, mostOpenAccess) !== space.access) void this.changeAccess(space, space.access)
    }
  }

  stopSharing(): void {
    this.stopAll('stopped')
  }

  close(): Promise<void> {
    this.isClosed = true
    this.stopAll('bridge_stopped')
    clearInterval(this.poll)
    return this.needs.gateway.stop()
  }

  /** One listing at a time, which all who ask meanwhile share. */
  discover(): Promise<void> {
    this.listing ??= this.list().finally(() => {
      this.listing = undefined
    })
    return this.listing
  }

  private async list(): Promise<void> {
    const spaces = await this.needs.host.list().catch(() => undefined)
    if (!spaces || this.isClosed) return
    this.found = spaces
    if (JSON.stringify(spaces) !== this.reported) {
      this.reported = JSON.stringify(spaces)
      await this.needs.outbox.emit({ type: 'spaces_found', spaces })
    }
    for (const space of this.shared.values()) {
      if (!space.isAnnounced) continue
      const found = this.foundAs(space)
      await (found ? followPower(this.needs, space, found.state ?? 'running') : this.end(space, 'gone'))
      if (found) void followAddress(this.needs, space).catch(this.needs.onError)
    }
  }

  private foundAs(space: SpaceShare): FoundSpace | undefined {
    return this.found.find(({ spaceRef }) => spaceRef === space.spaceRef)
  }

  private share({ spaceId, spaceRef, sharedBy, access }: Received<'share_space'>): void {
    const space = new SpaceShare(spaceId, spaceRef, sharedBy, allowedAccess(access, this.needs.machine))
    this.shared.set(spaceId, space)
    space.ready = this.setUp(space, access).catch(this.needs.onError)
  }

  private async setUp(space: SpaceShare, askedAccess: string): Promise<void> {
    const { host, gateway, outbox, machine } = this.needs
    const { spaceId } = space
    await this.discover()
    if (space.hasEnded) return
    const endpoint = this.foundAs(space) ? await host.connect(space.spaceRef).catch(reasonOf) : 'unknown_space'
    if (space.hasEnded) return
    if (typeof endpoint === 'string') {
      this.forget(space)
      return outbox.emit({ type: 'space_share_failed', spaceId, reason: endpoint })
    }
    space.endpoint = endpoint
    space.isAnnounced = true
    void outbox.emit({ type: 'space_shared', spaceId, access: space.access, gateway: gateway.baseUrls() })
    const access = allowedAccess(askedAccess, machine)
    if (access !== askedAccess) void outbox.emit({ type: 'space_access', spaceId, access })
    await followPower(this.needs, space, this.foundAs(space)?.state ?? 'running')
  }

  private changeAccess(space: SpaceShare, asked: string): Promise<void> | undefined {
    const access = allowedAccess(asked, this.needs.machine)
    space.access = access
    return access === asked
      ? undefined
      : this.needs.outbox.emit({ type: 'space_access', spaceId: space.spaceId, access })
  }

  private async changeDriver(space: SpaceShare, { spaceId, driver }: Received<'space_driver_changed'>): Promise<void> {
    if (driver && accessRank(space.access) < accessRank('drive') && driver.memberId !== space.sharedBy.memberId) {
      const { memberId } = driver
      return this.needs.outbox.emit({ type: 'space_rejected', spaceId, memberId, reason: 'driver_change_rejected' })
    }
    space.driver = driver
    closeViews(this.needs, space, (view) => view.interactive && !space.isDrivenBy(view.viewer))
  }

  private stopAll(reason: EndReason): void {
    for (const space of this.shared.values()) void this.end(space, reason)
  }

  private end(space: SpaceShare, reason: EndReason): Promise<void> {
    this.forget(space)
    return this.needs.outbox.emit({ type: 'space_ended', spaceId: space.spaceId, reason })
  }

  private forget(space: SpaceShare): void {
    closeViews(this.needs, space)
    space.hasEnded = true
    this.shared.delete(space.spaceId)
  }
}
