import { setTimeout as sleep } from 'node:timers/promises'
import { AFTER_ALL_MESSAGES, type BridgeMessage, isRecord } from '@varlo/protocol'
import { retryDelay } from '@varlo/protocol/retryDelay'
import { isUnlinked } from './failures'
import type { OwnHome } from './ownHome'

const ASK_AGAIN_MS = 5000
// A copy that has crashed is offline by then. One at work may be so for months, and each question costs a hosted room a call.
const ASKS_SOON = 24
const ASK_LATER_MS = 30_000
const FIRST_PAUSE_MS = 250
const LONGEST_PAUSE_MS = 10_000

interface Needs {
  readInbox(afterSeq: number): Promise<unknown>
  send(message: BridgeMessage): Promise<unknown>
  isOver(): boolean
}

/** A copy of this home has taken the link meanwhile. For the room, all that ran here ended with that. */
export class LinkTaken extends Error {
  override name = 'LinkTaken'
}

/** Of several copies of a bridge home only one is at work, or each would do all that the room asks. */
export class Holding {
  /** The computer on which the copy at work runs, while this one waits for it to be offline. */
  heldBy: string | undefined

  constructor(
    private readonly needs: Needs,
    readonly own: OwnHome,
    private readonly onWait: (hostname: string) => void = () => {},
  ) {}

  /** Comes before the registration, which ends what the copy at work runs. An older room lets all of them work. */
  async take(): Promise<void> {
    const inbox = await this.insist(() => this.needs.readInbox(AFTER_ALL_MESSAGES))
    if (!isRecord(inbox) || !Array.isArray(inbox.features) || !inbox.features.includes('bridge_home')) return
    for (let asked = 1; (await this.ask()) !== undefined; asked++) {
      await pause(asked < ASKS_SOON ? ASK_AGAIN_MS : ASK_LATER_MS)
    }
  }

  /** Once the room has named another. That may also be one from long ago, when the room was put back from a backup. */
  async takeBack(): Promise<void> {
    for (;;) {
      const takenAt = await this.ask()
      if (takenAt === undefined) return
      if (takenAt > (this.own.takenAt ?? 0)) throw new LinkTaken(`This link is in use on ${this.heldBy} now.`)
      await pause(ASK_AGAIN_MS)
    }
  }

  /** Nothing when this home is the one at work now, else since when the other is. */
  private async ask(): Promise<number | undefined> {
    const message = { v: 1, type: 'bridge_home', ...this.own } as const
    const answer = await this.insist(() => this.needs.send(message))
    const { heldBy, since, takenAt } = isRecord(answer) ? answer : {}
    const wasWaiting = this.heldBy !== undefined
    this.heldBy = typeof heldBy === 'string' ? heldBy : undefined
    if (this.heldBy === undefined) {
      this.own.takenAt = Number(takenAt)
      return undefined
    }
    if (!wasWaiting) this.onWait(this.heldBy)
    return Number(since ?? 0)
  }

  private async insist(ask: () => Promise<unknown>): Promise<unknown> {
    for (let failures = 0; !this.needs.isOver(); failures++) {
      try {
        return await ask()
      } catch (error) {
        if (isUnlinked(error)) throw error
      }
      await pause(retryDelay(failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS))
    }
    throw new Error('Roda link is closed')
  }
}

function pause(delayMs: number): Promise<void> {
  return sleep(delayMs, undefined, { ref: false })
}
