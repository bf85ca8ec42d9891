import type { ScreenSource } from '../shared/desktopInterface'
import type { CaptureAsk, CaptureGrant, Captures, DesktopShell } from './shell/desktopShell'

const THUMBNAIL = { width: 320, height: 200 }
const PICK_VALID_MS = 30_000

const FAKE_CAPTURES: Captures = {
  sources: [
    { id: 'screen:fake:0', name: 'Entire screen', thumbnail: null, displayId: '' },
    { id: 'window:fake:1', name: 'Tide Hopper (Godot)', thumbnail: null, displayId: '' },
    { id: 'window:fake:2', name: 'Terminal: npm test -- --watch', thumbnail: null, displayId: '' },
  ],
  displays: [],
}

export async function screenSources(
  shell: Pick<DesktopShell, 'screenSources'>,
  fakeMedia: boolean,
): Promise<ScreenSource[]> {
  const { sources, displays } = fakeMedia ? FAKE_CAPTURES : await shell.screenSources(['screen', 'window'], THUMBNAIL)
  return sources.map(({ id, name, thumbnail, displayId }) => {
    const kind = id.startsWith('screen:') ? 'screen' : 'window'
    // A window may be moved to any display.
    const shownOn = displays.filter((display) => kind === 'window' || display.id === displayId)
    const rate = Math.max(0, ...shownOn.map((display) => display.refreshRate))
    return { id, name, kind, thumbnail, refreshRate: rate > 0 ? Math.round(rate) : null }
  })
}

/** A page can't start a capture that the person didn't pick just now. */
export class SourcePick {
  private picked: { grant: CaptureGrant; at: number } | undefined

  choose(grant: CaptureGrant, now: number): void {
    this.picked = { grant, at: now }
  }

  /** Uses the pick up, even when it refuses. */
  take({ fromTopFrame, wantsSound }: CaptureAsk, now: number): CaptureGrant | undefined {
    const picked = this.picked
    this.picked = undefined
    if (!picked || now - picked.at > PICK_VALID_MS || !fromTopFrame) return undefined
    return { ...picked.grant, withSound: picked.grant.withSound && wantsSound }
  }
}
