import { createStore, type Store } from '../../../lib/react/store'
import type { DocDraft, DraftStore } from '../sync/draftStore'
import { type DocSaveResult, type SaveQueue, saveQueue } from '../sync/saveQueue'

const AUTOSAVE_MS = 1000
// Storing a long text at each key would hold its letter back.
const LONG_TEXT_LENGTH = 20_000
const LONG_DRAFT_MS = 150

/** A Doc as the room holds it. */
export interface RoomText {
  content: string
  version: number
  updatedBy: string
}

export type SaveDoc = (content: string, baseVersion: number) => Promise<DocSaveResult>

export interface DocState {
  /** A new record whenever a text is put in front of the person; typing doesn't change it. */
  shown: { content: string }
  isDirty: boolean
  isSaving: boolean
  conflict?: string
  /** Unsaved texts from earlier, newest first. */
  offers: DocDraft[]
}

/** One opening of a Doc, without a screen: its text, drafts and saves, and what happens when others save too. */
export class DocSession {
  readonly state: Store<DocState>
  /** What was last shown or typed. */
  content: string
  private rev = ''
  private timer: ReturnType<typeof setTimeout> | undefined
  private draftTimer: ReturnType<typeof setTimeout> | undefined
  private readonly queue: SaveQueue

  constructor(
    private readonly fileId: string,
    private room: RoomText,
    private readonly drafts: DraftStore,
    send: SaveDoc,
  ) {
    this.content = room.content
    const aside = drafts.readAside(fileId)
    const draft = drafts.read(fileId)
    const offers = draft ? [draft, ...aside.filter(({ rev }) => rev !== draft.rev)] : aside
    this.state = createStore<DocState>({ shown: { content: room.content }, isDirty: false, isSaving: false, offers })
    this.queue = saveQueue({
      base: room.version,
      send,
      latest: () => ({ content: this.content, rev: this.draftRev() }),
      onBusy: (isSaving) => {
        this.set({ isSaving })
        this.followRoom()
      },
      onResult: ({ result, content, rev, more }) => {
        if ('conflict' in result) return this.set({ conflict: this.state.read().isDirty ? result.conflict : undefined })
        if (this.draftTimer) this.writeDraft()
        drafts.settle(fileId, rev, content)
        this.set({ conflict: undefined, ...(!more && content === this.content && { isDirty: false }) })
      },
    })
    this.roomChanged(room)
  }

  roomChanged(room: RoomText): void {
    this.room = room
    for (const offer of this.state.read().offers) if (offer.content === room.content) this.discard(offer)
    this.followRoom()
  }

  /** The editors end their lines with a line feed alone. */
  edited(typed: string): void {
    const { isDirty, offers, shown } = this.state.read()
    const hasReturns = shown.content[shown.content.indexOf('\n') - 1] === '\r'
    const content = hasReturns ? typed.replace(/\r?\n/g, '\r\n') : typed
    // The write below would take the place of the only copy of an offered text.
    if (!isDirty && offers[0]) this.drafts.setAside(this.fileId, offers[0])
    this.content = content
    if (content.length < LONG_TEXT_LENGTH) this.writeDraft()
    else this.draftTimer ??= setTimeout(() => this.writeDraft(), LONG_DRAFT_MS)
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.save(), AUTOSAVE_MS)
    if (!isDirty) this.set({ isDirty: true })
  }

  /** Resolves when the room has answered. It also completes after the view is gone. */
  async save(): Promise<void> {
    clearTimeout(this.timer)
    // The room would only refuse it, and the conflict's buttons would wait for that each time.
    const isBehind = !this.queue.busy() && this.room.version > this.queue.base()
    if (this.state.read().isDirty && !isBehind) await this.queue.request(this.content, this.draftRev())
  }

  discard(offer: DocDraft): void {
    this.drafts.settle(this.fileId, offer.rev)
    this.set({ offers: this.state.read().offers.filter((other) => other !== offer) })
  }

  /** Not while a save is out: its answer would move the base, and the old text would pass for an edit of the newest. */
  restore(offer: DocDraft): void {
    if (this.queue.busy()) return
    const { isDirty, offers } = this.state.read()
    const unsaved = isDirty ? [{ content: this.content, base: this.queue.base(), rev: this.draftRev() }] : []
    for (const draft of unsaved) this.drafts.setAside(this.fileId, draft)
    this.set({ offers: [...unsaved, ...offers] })
    this.discard(offer)
    this.queue.setBase(offer.base)
    this.show(offer.content)
    this.edited(offer.content)
    this.followRoom()
  }

  loadTheirs(): void {
    if (this.queue.busy()) return
    clearTimeout(this.timer)
    this.drafts.settle(this.fileId, this.draftRev())
    this.queue.setBase(this.room.version)
    this.show(this.room.content)
    this.set({ isDirty: false, conflict: undefined })
  }

  async saveMine(): Promise<void> {
    if (this.queue.busy()) return
    this.queue.setBase(this.room.version)
    await this.save()
  }

  /** The only way in which a text enters the Doc other than by typing. */
  show(content: string): void {
    this.content = content
    this.set({ shown: { content } })
  }

  private writeDraft(): void {
    clearTimeout(this.draftTimer)
    this.draftTimer = undefined
    this.rev = this.drafts.write(this.fileId, { content: this.content, base: this.queue.base() })
  }

  private draftRev(): string {
    if (this.draftTimer) this.writeDraft()
    return this.rev
  }

  private followRoom(): void {
    // The answer to a save may come before the view has heard of its version.
    if (this.queue.busy() || this.room.version <= this.queue.base()) return
    if (this.state.read().isDirty) {
      this.set({ conflict: `${this.room.updatedBy} saved a newer version while you were editing.` })
    } else {
      this.queue.setBase(this.room.version)
      this.show(this.room.content)
    }
  }

  private set(change: Partial<DocState>): void {
    this.state.write({ ...this.state.read(), ...change })
  }
}
