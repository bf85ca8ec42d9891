import { formatRunMessages, type RunDelivery, type RunMessageHow, withOwnMark } from '@varlo/protocol'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import { isRefused } from '../link/failures'
import type { BridgeTerminal } from '../terminals/terminal'
import type { SavedFiles } from '../zozuFiles/savedFiles'
import { ANSWER_HINT } from './answerHints'
import type { ClaimNeeds } from './claim'
import { askForClaim, type Claim } from './claim'
import { type ClaimHold, holdClaim } from './claimHold'

// The agent waits for this, and a silent room may not answer for minutes.
const HOOK_WAIT_MS = 3000
const NATIVE_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** What waits for a run that the room doesn't know any more. */
const NOTHING = { claim: undefined, more: false }

export type InboxNeeds = ClaimNeeds & { savedFiles: SavedFiles }

/** `images` are the saved files that a harness can take by their path. */
export type TakenClaim = { claim: Claim; text: string; images: string[] }

/** Gets one terminal's messages out of the room, a claim at a time, with their files saved in its workspace. */
export class TerminalClaims {
  /** How often the room has said that messages wait. */
  notices = 0
  hint = ANSWER_HINT
  private isWaiting = false
  /** Lasts from the question to the room until the claim is handed out or `ready`. */
  private acquiring: Promise<void> | undefined
  private ready: (TakenClaim & { hold: ClaimHold }) | undefined
  private releasing: Promise<void> | undefined
  private recalls = 0

  constructor(
    private readonly needs: InboxNeeds,
    private readonly terminal: BridgeTerminal,
    private readonly onReady: () => void,
  ) {
    terminal.whileShared.addEventListener('abort', () => this.releaseReady())
  }

  get hasMessages(): boolean {
    return this.isWaiting || this.ready !== undefined
  }

  get isShared(): boolean {
    return this.terminal.isShared && this.needs.sharing.isOn
  }

  notice(): void {
    this.isWaiting = true
    this.notices++
  }

  /** Claims ahead, so that the next hook need not wait for the room. */
  prefetch(): void {
    if (!this.acquiring && !this.ready) void this.acquire('mid_task', { isAhead: true })
  }

  /** Gives back what nobody has taken yet, since it may read otherwise now. False when there is nothing like that. */
  recall(): boolean {
    const isHeld = this.ready !== undefined || this.acquiring !== undefined
    this.recalls++
    this.releaseReady()
    return isHeld
  }

  /** Waits neither for another claim, nor for files, nor long: what is late goes to whoever asks once it is in. */
  async takeAtOnce(how: RunMessageHow): Promise<TakenClaim | undefined> {
    return this.acquiring ? undefined : (this.takeReady(how) ?? this.acquire(how))
  }

  async take(how: RunMessageHow): Promise<TakenClaim | undefined> {
    while (this.acquiring) await this.acquiring
    const taken = await this.takeAtOnce(how)
    if (taken) return taken
    await this.acquiring
    return this.takeReady(how)
  }

  /** For a claim that did not reach the run, or is not known to have. */
  release(claim: Claim, status: 'released' | 'unsure' = 'released'): void {
    this.releasing = claim.settle(status)
    this.notice()
  }

  private takeReady(how: RunMessageHow): TakenClaim | undefined {
    const { ready } = this
    if (!ready?.hold.held()) return void this.releaseReady()
    this.ready = undefined
    ready.hold.stop()
    ready.claim.how = how
    return ready
  }

  private releaseReady(): void {
    if (!this.ready) return
    this.ready.hold.stop()
    this.release(this.ready.claim)
    this.ready = undefined
  }

  /** Gives a claim that can be handed over as it is. Any other is kept, and becomes `ready`. */
  private async acquire(how: RunMessageHow, { isAhead = false } = {}): Promise<TakenClaim | undefined> {
    const { outbox } = this.needs
    if (!this.isWaiting || !this.isShared || !outbox.roomTakes('run_messages')) return undefined
    const hint = outbox.roomTakes('run_say') ? withOwnMark(this.hint) : ''
    let isLate = false
    const isKept = (claim: Claim) => isAhead || isLate || claim.hasFiles
    const { recalls } = this
    const asked = this.ask(how, hint)
    this.acquiring = asked.then(async (claim) => {
      if (claim && isKept(claim)) await this.saveClaimFiles(claim, hint)
      if (recalls !== this.recalls) this.releaseReady()
      this.acquiring = undefined
      if (this.ready) this.onReady()
    })
    isLate = !(await waitAtMost(asked, HOOK_WAIT_MS))
    const claim = isLate ? undefined : await asked
    return claim && !isKept(claim) ? { claim, text: formatRunMessages(claim.deliveries, hint), images: [] } : undefined
  }

  private async ask(how: RunMessageHow, hint: string): Promise<Claim | undefined> {
    // Results wait their turn in the outbox and claims don't, so this one would overtake a release and find nothing.
    await this.releasing
    const notices = this.notices
    const asked = askForClaim(this.needs, { terminalRef: this.terminal.id }, how, hint)
    const answer = await asked.catch((error) => (isRefused(error) ? NOTHING : undefined))
    if (answer && !answer.more && notices === this.notices) this.isWaiting = false
    return answer?.claim
  }

  private async saveClaimFiles(claim: Claim, hint: string): Promise<void> {
    const hold = holdClaim(this.needs, claim)
    const deliveries: RunDelivery[] = []
    const images: string[] = []
    for (const delivery of claim.deliveries) {
      const saved = await this.needs.savedFiles.saveFor(this.terminal, delivery)
      deliveries.push({ ...delivery, delivered: { saved } })
      for (const { kind, mimeType, path } of saved) {
        if (kind === 'image' && NATIVE_IMAGE_TYPES.includes(mimeType)) images.push(path)
      }
    }
    this.ready = { claim, hold, images, text: formatRunMessages(deliveries, hint) }
    if (!this.isShared) this.releaseReady()
  }
}
