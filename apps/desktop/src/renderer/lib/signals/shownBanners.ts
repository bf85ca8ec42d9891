import type { NotifyRequest } from '../../../shared/notifySpec'
import { desktop } from '../app/desktop'

/** The system's list keeps a banner until it is answered, or taken away. */
export class ShownBanners<Banner extends NotifyRequest> {
  private readonly shown = new Set<Banner>()

  constructor(private readonly session: string) {}

  show(banner: Banner): void {
    this.shown.add(banner)
    void desktop.notify?.(banner, this.session)
  }

  takeAway(isOver: (banner: Banner) => boolean): void {
    for (const banner of [...this.shown].filter(isOver)) {
      this.shown.delete(banner)
      void desktop.dismissNotification?.(banner.id)
    }
  }
}
