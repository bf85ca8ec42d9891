import { isDeepStrictEqual } from 'node:util'
import type { DeepLink } from '../shared/deepLinks'

const MAX_LINKS = 10

/** Links wait here until the window takes them. */
export class DeepLinkQueue {
  private readonly links: DeepLink[] = []

  constructor(private readonly onArrive: () => void) {}

  push(link: DeepLink): void {
    if (isDeepStrictEqual(link, this.links.at(-1))) return
    if (this.links.push(link) > MAX_LINKS) this.links.shift()
    this.onArrive()
  }

  take(): DeepLink[] {
    return this.links.splice(0)
  }
}
