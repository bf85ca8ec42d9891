import { FRAME_SCHEME, originOf } from '../../shared/origins'

const SANDBOX_ORIGIN = `${FRAME_SCHEME}://sandbox`

export function isInSandbox(address: string): boolean {
  return originOf(address) === SANDBOX_ORIGIN
}

/**
 * The app page may frame this computer's ports, for Spaces, and so its policy would let a posted page send its own frame
 * there. A frame is known by its id, not its address: a page can first send it to an empty one.
 */
export class SandboxFrames<Id> {
  private readonly pages = new Map<Id, string>()

  /** Asked before every navigation of a frame, with the ids of the frames around it. */
  mayNavigate(frame: Id, address: string, around: Id[] = []): boolean {
    if (around.some((outer) => this.pages.has(outer))) return false
    const [page = ''] = address.split('#')
    if (this.pages.has(frame)) return this.pages.get(frame) === page
    if (isInSandbox(page)) this.pages.set(frame, page)
    return true
  }
}
