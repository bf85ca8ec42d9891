import { appendFileSync } from 'node:fs'
import {
  type BannerWords,
  type NotifyAnswer,
  type NotifyChoice,
  type NotifyRequest,
  notifySpec,
  shouldShow,
} from '../../shared/notifySpec'
import { APP_NAME } from '../buildSettings'
import type { DesktopShell } from '../shell/desktopShell'

export interface BannerOptions {
  shell: Pick<DesktopShell, 'canNotify' | 'notify'>
  platform: string
  iconFile: string | undefined
  /** For scripted runs: nothing is shown, and every banner is tracked as if it were. */
  isQuiet: boolean
  /** For scripted runs: a file that gets one JSON line for each event. */
  eventLog: string | undefined
  /** False where no window can hear it yet. It comes again once one has taken over the banners. */
  onAnswer(answer: NotifyAnswer): boolean
}

interface Entry {
  nativeId: string
  request: NotifyRequest
  session: string
  close(): void
}

/** The system banners that are still listed, by the window's key for each. */
export class Banners {
  private readonly entries = new Map<string, Entry>()
  // Windows keeps the toasts of an earlier run, and allows an id only 64 characters.
  private readonly idPrefix = `u${Date.now().toString(36)}-`
  private count = 0
  private unheard: NotifyAnswer[] = []

  constructor(private readonly options: BannerOptions) {}

  notify(request: NotifyRequest, session: string, focused: boolean): void {
    const { shell, platform, isQuiet } = this.options
    const words = notifySpec(request, platform)
    const ids = { id: request.id, nativeId: this.nextId() }
    const wouldShow = shouldShow(request, focused)
    this.record('show', { ...ids, focused, wouldShow, ...words })
    if (!isQuiet && !(wouldShow && shell.canNotify())) return

    const entry = { nativeId: ids.nativeId, request, session, close: () => this.record('closed', ids) }
    const replaced = this.entries.get(request.id)
    this.entries.set(request.id, entry)
    replaced?.close()
    if (!isQuiet) entry.close = this.show(entry, words)
  }

  dismiss(key: string): void {
    const entry = this.entries.get(key)
    if (entry) this.takeAway([entry], 'dismiss', { id: key, nativeId: entry.nativeId })
  }

  /** Banners whose keys are live pass to `session`; all others go, whoever asked for them. */
  reconcile(session: string, liveKeys: string[]): void {
    const live = new Set(liveKeys)
    for (const entry of this.entries.values()) if (live.has(entry.request.id)) entry.session = session
    const stale = [...this.entries.values()].filter(({ request }) => !live.has(request.id))
    this.takeAway(stale, 'reconcile', { session, live: liveKeys.length, dismissed: keysOf(stale) })
    for (const answer of this.unheard.splice(0)) this.options.onAnswer({ ...answer, session })
  }

  endSession(session: string): void {
    const owned = [...this.entries.values()].filter((entry) => entry.session === session)
    this.takeAway(owned, 'end', { session, dismissed: keysOf(owned) })
  }

  showTest(): void {
    const { shell, isQuiet } = this.options
    if (isQuiet || !shell.canNotify()) return
    shell.notify({ id: this.nextId(), title: APP_NAME, body: 'Notifications are working.', silent: false, buttons: [] })
  }

  private nextId(): string {
    return this.idPrefix + ++this.count
  }

  private show(entry: Entry, { buttons, ...words }: BannerWords): () => void {
    return this.options.shell.notify({
      ...words,
      id: entry.nativeId,
      group: entry.request.kind,
      // The window plays the app's own sound.
      silent: true,
      iconFile: this.options.iconFile,
      buttons: buttons.map(({ text }) => text),
      onClick: (button) => this.answer(entry, buttons[button ?? -1]?.choice ?? 'open'),
      // Windows keeps a toast that timed out in its Notification Center until we close it.
      onClose: (reason) => reason !== 'timedOut' && this.forget(entry),
      onFailure: (error) => {
        console.warn('Varlo Roda: a notification could not be shown:', error)
        this.forget(entry)
      },
    })
  }

  private answer(entry: Entry, choice: NotifyChoice): void {
    if (!this.forget(entry)) return
    const answer = { choice, request: entry.request, session: entry.session }
    if (!this.options.onAnswer(answer)) this.unheard.push(answer)
  }

  /** False for an entry that is no longer tracked: a replaced one must not take its successor along. */
  private forget(entry: Entry): boolean {
    return this.entries.get(entry.request.id) === entry && this.entries.delete(entry.request.id)
  }

  private takeAway(entries: Entry[], event: string, fields: object): void {
    this.record(event, fields)
    for (const entry of entries) if (this.forget(entry)) entry.close()
  }

  private record(event: string, fields: object): void {
    const { eventLog } = this.options
    if (eventLog) appendFileSync(eventLog, `${JSON.stringify({ at: Date.now(), event, ...fields })}\n`)
  }
}

function keysOf(entries: Entry[]): string[] {
  return entries.map(({ request }) => request.id)
}
