/*
 * Follows one block of a Vud session from outside and turns its program status into run updates. A
 * long-running event stream brings the changes, and one separate call fetches the status that was
 * there before them. Two flags in `start` order these sources: the call is made at most once, and
 * its result is dropped when an event of the block has come first, since it could then be older.
 */
import { fieldsOf, recordsOf } from '@varlo/protocol/foreignValues'
import { TERMINAL_CREATOR, vudServerArgs } from '../vud/vudCli'
import { isCommand, shellWords, targetFlag } from './commandLine'
import { cannotFollow, jsonCommand, lines } from './process'
import { programStatus } from './programStatus'
import type { Adapter, AdapterContext, AdapterHandle, RunUpdate } from './types'

/**
 * The snapshot is taken at the stream's first line, or after this many milliseconds when the
 * stream stays silent.
 */
export const SNAPSHOT_WAIT_MS = 2000

// These start a program in Vud, and attach to no tab.
const STARTING_ACTIONS = ['run', 'split', 'new']
// Vud has no way to take an answer from the room.
const NOT_ANSWERABLE = { answerable: false }

type VudOptions = { executable?: string; target?: string; block?: string }

/** With a `target` it matches every command and follows that session's `block`. */
export class VudAdapter implements Adapter {
  readonly name = 'vud'
  readonly executable: string

  constructor(private readonly options: VudOptions = {}) {
    this.executable = options.executable ?? 'vud'
  }

  matches(command: string): boolean {
    if (this.options.target !== undefined) return true
    // `vud run x` isn't matched, while a bare `vud` is: its missing second word becomes the empty
    // string.
    return isCommand(command, 'vud') && !STARTING_ACTIONS.includes(shellWords(command)[1] ?? '')
  }

  start(context: AdapterContext): AdapterHandle {
    const { command, env, report } = context
    const named = (short: string, long: string) => targetFlag(command, short) ?? targetFlag(command, long)
    // An option wins over a flag, and a flag over the environment.
    const session = this.options.target ?? named('-s', '--session') ?? env.VUD_SESSION
    const block = this.options.block ?? named('-b', '--block') ?? env.VUD_BLOCK
    if (!session || !block) return cannotFollow(context)

    const words = (...own: string[]) => [...vudServerArgs(env), ...own, '--autostart=false']
    let isSnapshotDue = true
    let isSnapshotStale = false
    const takeSnapshot = async () => {
      if (!isSnapshotDue) return
      // Lowered before the call is awaited, so that a line or the timer coming meanwhile starts no
      // second call.
      isSnapshotDue = false
      const call = words('block', 'call', '-s', session, '-b', block, 'program_status')
      const records = recordsOf(fieldsOf(await jsonCommand(this.executable, call, context).catch(() => {})).records)
      // Of a `working` and a `blocked` record the blocked one is reported, whatever their order.
      const record = records.find(({ state }) => state === 'blocked') ?? records[0]
      if (record && !isSnapshotStale) report(programStatus(record, NOT_ANSWERABLE))
    }
    const timer = setTimeout(takeSnapshot, SNAPSHOT_WAIT_MS)
    const follower = lines(this.executable, words('events', '-s', session, '--json'), context, {
      onLine(line) {
        // The stream has begun, so no change can fall between the two.
        void takeSnapshot()
        const event = eventOfTab(JSON.parse(line), session, block)
        if (!event) return
        // Set even when the event gives no update below.
        isSnapshotStale = true
        const update = updateOf(event.name, fieldsOf(event.payload))
        if (update) report(update)
      },
      onLost: () => report({ state: 'unknown' }),
    })
    return {
      close() {
        // Keeps a call that is still in flight from reporting after the close.
        isSnapshotStale = true
        clearTimeout(timer)
        follower.close()
      },
    }
  }
}

function eventOfTab(line: unknown, session: string, block: string): Record<string, unknown> | undefined {
  const { type, payload } = fieldsOf(line)
  const event = fieldsOf(fieldsOf(payload).event)
  if (type !== 'session_event' || fieldsOf(payload).session_id !== session || event.type !== 'block_event')
    return undefined
  const ofBlock = fieldsOf(event.payload)
  return ofBlock.block_id === block && ofBlock.creator_name === TERMINAL_CREATOR ? ofBlock : undefined
}

/**
 * An exit code other than 0, or none, counts as failed. Undefined means that there is nothing to
 * report.
 */
function updateOf(name: unknown, { record, exit_code }: Record<string, unknown>): RunUpdate | undefined {
  if (name === 'program_status_changed') return programStatus(record, NOT_ANSWERABLE)
  if (name === 'program_status_removed') return { state: 'unknown' }
  return name === 'child_exited' ? { state: exit_code === 0 ? 'done' : 'failed' } : undefined
}
