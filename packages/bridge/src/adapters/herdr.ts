import { isRecord } from '@varlo/protocol/isRecord'
import { isCommand, shellWords } from './commandLine'
import { cannotFollow, lines } from './process'
import { programStatus } from './programStatus'
import type { Adapter, AdapterContext, AdapterHandle, RunUpdate } from './types'

type HerdrOptions = { executable?: string; target?: string }

/** With a `target` it matches every command and follows that terminal. */
export class HerdrAdapter implements Adapter {
  readonly name = 'herdr'
  readonly executable: string

  constructor(private readonly options: HerdrOptions = {}) {
    this.executable = options.executable ?? 'hc'
  }

  matches(command: string): boolean {
    return this.options.target !== undefined || isCommand(command, 'hc')
  }

  start(context: AdapterContext): AdapterHandle {
    const [, action, address] = shellWords(context.command)
    const target = this.options.target ?? (action === 'attach' ? address : context.env.HC_TERMINAL)
    if (!target) return cannotFollow(context)
    return lines(this.executable, ['events', '--json', '--terminal', target], context, {
      onLine(line) {
        for (const update of updatesOf(JSON.parse(line), target)) context.report(update)
      },
      onLost: () => context.report({ state: 'unknown' }),
    })
  }
}

/** A line is a change, a snapshot of some terminals, or both. */
function updatesOf(line: unknown, target: string): RunUpdate[] {
  if (!isRecord(line)) return [{ state: 'unknown' }]
  const updates: RunUpdate[] = []
  const change = line.method === 'event' && isRecord(line.params) ? line.params : {}
  const data = isRecord(change.data) ? change.data : {}
  if (change.terminal === target && change.type === 'status') updates.push(programStatus(data.status))
  if (change.terminal === target && change.type === 'finished') updates.push(finished(data.exit_code))
  for (const terminal of Array.isArray(line.terminals) ? line.terminals : [line.terminal]) {
    if (!isRecord(terminal) || terminal.address !== target) continue
    updates.push(terminal.state === 'finished' ? finished(terminal.exit_code) : programStatus(terminal.status))
  }
  return updates
}

function finished(exitCode: unknown): RunUpdate {
  return { state: exitCode === 0 ? 'done' : 'failed' }
}
