import { isCommand, targetFlag } from './commandLine'
import { cannotFollow, lines } from './process'
import type { Adapter, AdapterContext, AdapterHandle, RunUpdate } from './types'

// Whoever runs an agent in tmux sets these three user options; the bridge only reads them.
const SUBSCRIBE = ['refresh-client', '-B', 'varlo::#{@varlo_state}|#{@varlo_prompt}|#{@varlo_prompt_kind}']
const CHANGED = /^%subscription-changed varlo .*? : (.*)$/s

type TmuxOptions = { executable?: string; target?: string; socketPath?: string }

/** Follows a session through a second, hidden client in control mode. With a `target` it matches every command. */
export class TmuxAdapter implements Adapter {
  readonly name = 'tmux'
  readonly executable: string

  constructor(private readonly options: TmuxOptions = {}) {
    this.executable = options.executable ?? 'tmux'
  }

  matches(command: string): boolean {
    return this.options.target !== undefined || isCommand(command, 'tmux')
  }

  start(context: AdapterContext): AdapterHandle {
    const target = this.options.target ?? targetFlag(context.command, '-t')
    if (!target) return cannotFollow(context)
    const socket = this.options.socketPath ?? targetFlag(context.command, '-S')
    // In one command line: written to the client's input, the subscription can overtake the attaching and be refused.
    const follow = ['-C', 'attach', '-t', target, ';', ...SUBSCRIBE]
    return lines(this.executable, [...(socket ? ['-S', socket] : []), ...follow], context, {
      onLine(line) {
        const value = CHANGED.exec(line)?.[1]
        if (value !== undefined) context.report(updateOf(value))
      },
      onLost: () => context.report({ state: 'unknown' }),
    })
  }
}

function updateOf(value: string): RunUpdate {
  const [state, text, kind] = value.split('|')
  if (state === 'waiting' && text) return { state, prompt: { kind: kind === 'approval' ? kind : 'question', text } }
  return { state: state === 'working' || state === 'done' || state === 'failed' ? state : 'unknown' }
}
