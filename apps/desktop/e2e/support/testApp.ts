import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import type { Person } from '../../src/shared/signIn'
import { attachToWindow } from './attach'
import type { Computer } from './computer'
import { keepFailure } from './failures'
import { REPOSITORY, type StartedProgram } from './startedProgram'

export interface Look {
  width?: number
  height?: number
  theme?: 'light' | 'dark'
}

/** The real main process with its window. */
export class TestApp {
  /** What the window's pages threw and nobody caught. */
  readonly pageErrors: Error[] = []
  private started: StartedProgram | undefined
  private attached: Page | undefined

  constructor(
    readonly computer: Computer,
    private readonly build = join(REPOSITORY, 'apps/desktop/dist'),
  ) {}

  /** A new one after every `start`. */
  get page(): Page {
    if (!this.attached) throw new Error("The app hasn't been started.")
    return this.attached
  }

  get main(): StartedProgram {
    if (!this.started) throw new Error("The app hasn't been started.")
    return this.started
  }

  /** Also starts it again, with the same data, after `quit` or `kill`. */
  async start(args: string[] = []): Promise<void> {
    const logged = this.log().length
    this.started = this.launch(args)
    await this.main.waitFor('the page to load', () => this.log().includes('[window] loaded', logged))
    this.attached = await attachToWindow(this.computer)
    keepFailure(this.attached, () => this.log())
    this.attached.on('pageerror', (error) => this.pageErrors.push(error))
    if (this.computer.isFirstStart) return
    // A killed window may have lost the mark, and is showing the setup by now.
    const wasMarked = await this.page.evaluate(markOnboarded)
    if (!wasMarked && logged > 0) await this.page.reload()
  }

  /** For figures: the test's driver copies every message between room and window, which can take longer than drawing it. */
  async withoutDriver(work: () => Promise<void>): Promise<void> {
    await this.page.context().browser()?.close()
    await work().finally(() => this.attach())
  }

  /** Starts the program on this app's data; while the app runs, that is a second launch. */
  launch(args: string[] = []): StartedProgram {
    return this.computer.runMain(join(this.build, 'main'), args)
  }

  /** Signs in without the card. */
  async signIn(person: Person): Promise<void> {
    await this.page.evaluate((given) => globalThis.varloSignIn?.signIn(given), person)
    await this.page.reload()
  }

  /** Size and theme stay as they were set. A relative path counts from the repository's root. */
  async screenshot(path: string, { width = 1320, height = 840, theme }: Look = {}): Promise<void> {
    await this.page.setViewportSize({ width, height })
    if (theme) {
      await this.page.emulateMedia({ colorScheme: theme })
      await this.page.evaluate((name) => document.documentElement.setAttribute('data-theme', name), theme)
    }
    await this.page.evaluate(() => document.fonts.ready)
    const file = resolve(REPOSITORY, path)
    mkdirSync(dirname(file), { recursive: true })
    await this.page.screenshot({ path: file, animations: 'disabled' })
  }

  private async attach(): Promise<void> {
    this.attached = await attachToWindow(this.computer)
    this.attached.on('pageerror', (error) => this.pageErrors.push(error))
  }

  log(file = 'varlo-zozu.log'): string {
    return readIfThere(join(this.computer.dataFolder, 'logs', file))
  }

  /** Quits in order, and answers the exit code. */
  quit(): Promise<number | null> {
    this.main.child.kill('SIGTERM')
    return this.main.exited
  }

  /** Signal 9 for the main process, its window, its bridge and all that they started, a room of its own too. */
  kill(): Promise<void> {
    return this.main.kill()
  }
}

function markOnboarded(): boolean {
  const wasMarked = localStorage.getItem('varlo.onboarded') === 'yes'
  localStorage.setItem('varlo.onboarded', 'yes')
  return wasMarked
}

function readIfThere(path: string): string {
  return existsSync(path) ? readFileSync(path, 'utf8') : ''
}
