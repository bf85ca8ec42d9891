import { APP_ORIGIN, originOf } from '../../shared/origins'
import { log } from '../log/log'
import type { ResponseHeaders } from '../shell/desktopShell'
import { type Forward, firstReachable, forwardSpaceView } from './forward'
import { letAppFrame } from './letAppFrame'

/** The window frames plain http only from this computer, so each view of a Space comes through a port of its own. */
export class SpaceForwards {
  private readonly byOrigin = new Map<string, Forward>()

  async open(addresses: string[]): Promise<string> {
    const reachable = await firstReachable(addresses)
    if (!reachable) {
      log.warn('space', 'view unreachable', { addresses: addresses.length })
      throw new Error('unreachable')
    }
    const forward = await forwardSpaceView(reachable)
    this.byOrigin.set(new URL(forward.url).origin, forward)
    log.info('space', 'view forwarded', { addresses: addresses.length, open: this.byOrigin.size })
    return forward.url
  }

  async close(address: string): Promise<void> {
    const { origin } = new URL(address)
    const forward = this.byOrigin.get(origin)
    this.byOrigin.delete(origin)
    await forward?.close()
    log.info('space', 'view closed', { open: this.byOrigin.size })
  }

  closeAll(): void {
    for (const forward of this.byOrigin.values()) void forward.close()
    this.byOrigin.clear()
  }

  frameHeaders(address: string, headers: ResponseHeaders): ResponseHeaders | undefined {
    return this.byOrigin.has(originOf(address) ?? '') ? letAppFrame(headers, APP_ORIGIN) : undefined
  }
}
