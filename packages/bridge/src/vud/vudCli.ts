import { homedir } from 'node:os'
import { join } from 'node:path'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { fieldsOf, recordsOf, textOf } from '@varlo/protocol/foreignValues'
import { type Environment, resolveExecutable } from '../platform'
import { runTool } from '../platform/runTool'

/** The Vud session in which runs are opened. */
export const ZOZU_SESSION = 'Varlo Roda'
/** Vud has other kinds of block than terminal tabs. */
export const TERMINAL_CREATOR = 'com.vud.terminal'

const IN_MAC_APP = '/Applications/Vud Beta.app/Contents/Helpers/Vud Server.vud/Contents/MacOS/vud'
const CALL_TIMEOUT_MS = 10_000
const OUTPUT_BYTES_MAX = 4 * 1024 * 1024
const LABEL_MAX = 128

export type VudCall = (args: string[]) => Promise<unknown>

export class VudError extends Error {
  override name = 'VudError'

  constructor(
    message: string,
    readonly code?: number,
  ) {
    super(message)
  }

  /** Vud answered. Else nobody knows what became of the call. */
  get isRefusal(): boolean {
    return this.code !== undefined
  }
}

export function vudExecutable(env: Environment = process.env): string | undefined {
  const places = env.VARLO_VUD ? [env.VARLO_VUD] : ['vud', join(homedir(), '.local', 'bin', 'vud'), IN_MAC_APP]
  return places.map((place) => resolveExecutable(place, env)).find(Boolean)
}

/** Named outright, a server that is gone fails the call. Left to itself, Vud would turn to this computer's own. */
export function vudServerArgs(env: Environment): string[] {
  return env.VUD_SERVER ? ['-S', env.VUD_SERVER] : []
}

/** One call, which never starts a Vud server. */
export async function vudJson(executable: string, args: string[], env: Environment, timeoutMs = CALL_TIMEOUT_MS) {
  const words = ['--autostart=false', ...vudServerArgs(env), ...args]
  const outcome = await runTool(executable, words, { env, timeoutMs, maxBytes: OUTPUT_BYTES_MAX })
  if (outcome.end !== 'exited') {
    throw new VudError(outcome.end === 'timed_out' ? "Vud didn't answer in time." : 'Vud wrote too much output.')
  }
  const { code, signal, stdout, stderr } = outcome
  if (code !== 0) throw new VudError(stderr.split('\n')[0] || `vud exited with ${code ?? signal}`, code ?? undefined)
  const answer: unknown = stdout.trim() ? JSON.parse(stdout) : undefined
  return answer
}

export async function listSessions(call: VudCall): Promise<{ id: string; label: string }[]> {
  const { sessions } = fieldsOf(await call(['ls', '--json']))
  return recordsOf(sessions).map((session) => ({
    id: textOf(session.session_id) ?? '',
    label: textOf(session.label) ?? '',
  }))
}

export function ownSessionAmong(sessions: { id: string; label: string }[]): string | undefined {
  return sessions.find(({ label }) => label.toLowerCase() === ZOZU_SESSION.toLowerCase())?.id
}

type NewTab = { session: string | undefined; title: string; folder: string; program: string[]; takesFocus: boolean }

/** Without a session, it makes ours. */
export async function openTab(call: VudCall, { session, title, folder, program, takesFocus }: NewTab) {
  // Titles come from other people, and one that began with a dash would be read as an option.
  const label = cutWhole(title.replace(/^[-\s]+/, '').trimEnd(), LABEL_MAX) || 'Run'
  const words = session
    ? ['window', 'new', '-s', session, label, '-c', folder, '--interactive', ...(takesFocus ? [] : ['--focus=false'])]
    : ['new', ZOZU_SESSION, '-c', folder, '--window', label, '--interactive']
  const answer = fieldsOf(await call([...words, '--json', '--', ...program]))
  const blocks = [answer, ...recordsOf(answer.initial_windows).slice(0, 1)].flatMap(({ block_ids }) => block_ids ?? [])
  return { session: session ?? textOf(answer.session_id) ?? '', block: textOf(blocks[0]) ?? '' }
}
