import { randomBytes, randomUUID } from 'node:crypto'

export interface SessionSettings {
  start_url?: string
  control_disable_default?: boolean
  auth?: { value: { url: string; bearer: string } }
  profile?: { load?: string; save?: string | true }
  timeout?: Record<string, number>
}

export interface Viewer {
  mayControl: boolean
  send(type: string, data: unknown): void
}

/** One virtual browser. Its history stands for all that a profile keeps. */
export class Session {
  readonly id = randomUUID()
  readonly adminToken = randomBytes(16).toString('hex')
  readonly embedUrl = `https://vm-1.hyperbeam.com/${this.id}?token=viewer`
  readonly viewers = new Map<string, Viewer>()
  readonly history: string[]
  clicks = 0
  isOver = false

  constructor(
    readonly settings: SessionSettings,
    private readonly profiles: Map<string, string[]>,
  ) {
    const { profile, start_url: url } = settings
    this.history = [...(profiles.get(profile?.load ?? '') ?? []), ...(url ? [url] : [])]
  }

  /** Asks the room about them. Nothing when it says no. */
  async connect(userdata: unknown, send: Viewer['send'] = () => {}): Promise<Viewer | undefined> {
    const { url = '', bearer } = this.settings.auth?.value ?? {}
    const userId = randomUUID()
    const body = JSON.stringify({ user_id: userId, userdata })
    const answer = await fetch(url, { method: 'POST', headers: { authorization: `Bearer ${bearer}` }, body })
    if ((await answer.json()).authorized !== true) return void send('disconnect', { type: 'unauthorized' })
    const viewer = { mayControl: !this.settings.control_disable_default, send }
    this.viewers.set(userId, viewer)
    send('connection', { user_id: userId, width: 1280, height: 800 })
    send('connection_state', { state: 'playing' })
    this.draw()
    return viewer
  }

  click(viewer: Viewer): void {
    if (viewer.mayControl) this.clicks++
    this.draw()
  }

  open(url: string): void {
    this.history.push(url)
    this.draw()
  }

  remove(userId: string, why = 'kicked'): void {
    this.viewers.get(userId)?.send('disconnect', { type: why })
    this.viewers.delete(userId)
  }

  warn(delay: number): void {
    for (const { send } of this.viewers.values()) send('close_warning', { type: 'inactive', deadline: { delay } })
  }

  end(why = 'request'): void {
    const save = this.settings.profile?.save
    if (save && !this.isOver) this.profiles.set(save === true ? this.id : save, this.history)
    this.isOver = true
    for (const userId of [...this.viewers.keys()]) this.remove(userId, why)
  }

  private draw(): void {
    for (const { send } of this.viewers.values())
      send('page', `${this.history.at(-1) ?? 'New tab'}, ${this.clicks} clicks`)
  }
}
