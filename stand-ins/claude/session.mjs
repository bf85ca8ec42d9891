import { ESCAPE, keyboard } from '../shared/keyboard.mjs'
import { Lines } from '../shared/lines.mjs'
import { note } from '../shared/log.mjs'
import { runProgram, stopPrograms } from '../shared/programs.mjs'
import { hooksFor, settingsOf } from './settings.mjs'
import { Status } from './status.mjs'
import { takeSteps } from './steps.mjs'

const DEFAULT_TIMEOUT_S = 600
const BLOCKING_CODE = 2
const QUICK_WAKE_MS = 2000
const WAKES_MAX = Number(process.env.CLAUDE_CODE_STOP_HOOK_BLOCK_CAP ?? 8)

/** One Claude Code session: its turns, the hooks around them and what it hears from those. */
export class Session {
  lines = new Lines(keyboard({ pasteLength: 64, onAnswer: (answer) => this.status.answered(answer) }))
  /** The steps given with `on message`. */
  reaction = ''
  heardCount = 0
  #answeredCount = 0
  #wakeTexts = []
  #wakesInRow = 0
  #idleSince = 0
  #backgroundHooks = []
  /** The hooks' answer to a prompt that was typed during the turn before its own. */
  #answerAhead
  #ending

  constructor(options) {
    this.id = options.sessionId
    this.status = new Status(this.id)
    this.asksPermission = options.asksPermission
    this.settings = settingsOf(options)
    this.env = { CLAUDE_CODE_SESSION_ID: this.id, CLAUDE_PROJECT_DIR: process.cwd() }
  }

  async run(firstPrompt, endsAfterIt) {
    this.note({ type: 'started', pid: process.pid }, `Claude Code stand-in, session ${this.id}`)
    this.env.CLAUDE_CODE_ENTRYPOINT = endsAfterIt ? 'sdk-cli' : 'cli'
    if (!endsAfterIt) this.status.ask()
    await this.fire('SessionStart', { source: 'startup' })
    this.status.set('idle')
    if (firstPrompt) await this.#submit(firstPrompt)
    while (!endsAfterIt) {
      this.note({ type: 'idle' })
      this.#idleSince = Date.now()
      process.stdout.write('> ')
      const isWoken = () => this.#wakeTexts.length > 0 && this.#wakesInRow < WAKES_MAX
      const line = await this.lines.next(isWoken)
      if (line === undefined && !isWoken()) break
      if (line === undefined) await this.#wakeUp()
      else if (line.trim() === '/exit') break
      else if (line.trim() && line !== ESCAPE) await this.#submit(line.trim())
    }
    if (endsAfterIt) await Promise.all(this.#backgroundHooks)
    await this.end(0)
  }

  end(code) {
    this.#ending ??= this.fire('SessionEnd', { reason: 'other' }).then(() => {
      stopPrograms()
      this.status.set('clear')
      this.note({ type: 'ended', code })
      process.exit(code)
    })
    return this.#ending
  }

  /** Runs an event's hooks side by side. Answers whether one of them blocked, and their decision on a permission. */
  async fire(event, fields = {}, signal = undefined) {
    if (event === 'PreToolUse') this.#wakesInRow = 0
    const input = JSON.stringify({ session_id: this.id, cwd: process.cwd(), hook_event_name: event, ...fields })
    const hooks = hooksFor(this.settings, event, fields.tool_name ?? fields.source ?? fields.notification_type)
    const answers = await Promise.all(hooks.map((hook) => this.#runHook(hook, event, input, signal)))
    const decisions = answers.map((answer) => answer.decision).filter(Boolean)
    return {
      isBlocked: answers.some((answer) => answer.isBlocked),
      decision: decisions.find(({ behavior }) => behavior === 'deny') ?? decisions[0],
    }
  }

  /** The session hears this once it is idle. */
  wake(event, text) {
    if (Date.now() - this.#idleSince > QUICK_WAKE_MS) this.#wakesInRow = 0
    this.#wakeTexts.push({ event, text })
    this.lines.nudge()
  }

  note(entry, shown) {
    note(process.env.CLAUDE_STAND_IN_LOG, { ...entry, sessionId: this.id }, shown)
  }

  async #submit(prompt) {
    this.note({ type: 'prompt', text: prompt })
    this.#wakesInRow = 0
    this.status.set('working')
    const answerAhead = this.#answerAhead
    this.#answerAhead = undefined
    if (prompt.startsWith('!')) {
      // No hook tells of a command that the person runs, but a turn follows it.
      await runProgram({ command: prompt.slice(1), env: this.env })
      return this.#takeTurn('')
    }
    const { isBlocked } = answerAhead ?? (await this.fire('UserPromptSubmit', { prompt }))
    if (!isBlocked) await this.#takeTurn(prompt)
  }

  async #wakeUp() {
    for (const { event, text } of this.#wakeTexts.splice(0)) this.#hear('wake', event, text)
    this.#wakesInRow++
    this.status.set('working')
    await this.fire('UserPromptSubmit', { prompt: '' })
    await this.#takeTurn('')
  }

  async #takeTurn(steps) {
    let end = await takeSteps(this, steps)
    while (!end && this.#answeredCount < this.heardCount) {
      this.#answeredCount = this.heardCount
      end = await takeSteps(this, this.reaction)
    }
    if (end === 'interrupted') {
      // Escape fires no hook.
      this.#answeredCount = this.heardCount
      this.status.set('idle')
      return this.note({ type: 'interrupted' }, 'Interrupted.')
    }
    const hasFailed = end === 'failed'
    const goesOn = await this.#submitAhead()
    if (hasFailed && !goesOn) this.status.set('error')
    this.note({ type: 'turn', hasFailed }, hasFailed ? '✗ The turn failed.' : '● Done.')
    if (hasFailed) return void (await this.fire('StopFailure', { error: 'server_error' }))
    // A Stop hook that blocks keeps the turn going; `stop_hook_active` tells it so, that it may let go.
    let isHeld = false
    while ((await this.fire('Stop', { stop_hook_active: isHeld })).isBlocked) isHeld = true
    if (!goesOn) this.status.set('done')
  }

  /** A prompt typed ahead is submitted during the turn before its own, whose start then tells nobody anything. */
  async #submitAhead() {
    const line = this.lines.typedAhead?.trim()
    if (!line || line === ESCAPE || line === '/exit') return false
    if (!line.startsWith('!')) this.#answerAhead = await this.fire('UserPromptSubmit', { prompt: line })
    return true
  }

  async #runHook({ command, args, timeout = DEFAULT_TIMEOUT_S, asyncRewake }, event, input, signal) {
    const finished = runProgram({ command, args, input, env: this.env, timeoutMs: timeout * 1000, signal }).then(
      (result) => {
        this.note({ type: 'hook', event, command: [command, ...(args ?? [])].join(' '), ...result })
        return result
      },
    )
    if (!asyncRewake) return this.#readAnswer(event, await finished)
    this.#backgroundHooks.push(finished)
    void finished.then(({ code, stderr }) => {
      if (code === BLOCKING_CODE) this.wake(event, stderr)
    })
    return {}
  }

  #readAnswer(event, { code, stdout, stderr }) {
    if (code === BLOCKING_CODE) {
      this.#hear('feedback', event, stderr)
      return { isBlocked: true }
    }
    const output = code === 0 ? parseOutput(stdout) : undefined
    if (output?.hookEventName !== event) return {}
    if (output.additionalContext) this.#hear('context', event, output.additionalContext)
    return { decision: output.decision }
  }

  #hear(how, event, text) {
    this.heardCount++
    this.env.MESSAGE_ID = [...text.matchAll(/^Message (\S+) in /gm)].at(-1)?.[1] ?? this.env.MESSAGE_ID
    this.note({ type: 'heard', how, event, text }, text)
  }
}

function parseOutput(stdout) {
  try {
    return JSON.parse(stdout).hookSpecificOutput
  } catch {
    return undefined
  }
}
