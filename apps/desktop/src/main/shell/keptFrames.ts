import { FRAME_SCHEME, originOf } from '../../shared/origins'

const SANDBOX_ORIGIN = `${FRAME_SCHEME}://sandbox`

export function isInSandbox(address: string): boolean {
  return originOf(address) === SANDBOX_ORIGIN
}

/** Of the pages in the window's frames, only those of Spaces come from here. */
export function isOnThisComputer(address = ''): boolean {
  return originOf(address)?.startsWith('http://127.0.0.1:') === true
}

/**
 * The app page may frame this computer's ports, for Spaces, and so its policy would let a posted page or a Space send its
 * own frame to any of them. A frame is known by its id, not its address: a page can first send it to an empty one.
 */
export class KeptFrames<Id> {
  private readonly homes = new Map<Id, string>()

  /** Asked before every navigation of a frame, with the ids of the frames around it. */
  mayNavigate(frame: Id, address: string, around: Id[] = []): boolean {
    const [page = ''] = address.split('#')
    const home = this.homes.get(frame)
    if (home !== undefined) return isInSandbox(home) ? page === home : isSameOrigin(page, home)
    const outer = around.map((id) => this.homes.get(id)).find((found) => found !== undefined)
    if (outer !== undefined) return !isInSandbox(outer) && isSameOrigin(page, outer)
    if (isInSandbox(page) || isOnThisComputer(page)) this.homes.set(frame, page)
    return true
  }
}

function isSameOrigin(one: string, other: string): boolean {
  return originOf(one) === originOf(other)
}
