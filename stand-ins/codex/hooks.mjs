import { createHash } from 'node:crypto'
import { parse } from 'smol-toml'
import { runProgram } from '../shared/programs.mjs'

/** `other-hash` plays a version that hashes hooks in another way, `no-hooks` one that has them turned off. */
const HABIT = process.env.CODEX_STAND_IN_SERVER

/** The hooks that `-c` options give. Only a trusted one runs. */
export class Hooks {
  constructor(overrides) {
    const tables = overrides.filter((text) => text.startsWith('hooks.')).map((text) => parse(text).hooks)
    const { state = {}, ...events } = HABIT === 'no-hooks' ? {} : Object.assign({}, ...tables)
    this.listed = Object.entries(events).flatMap(([event, groups]) =>
      groups.map(({ hooks: [{ command, timeout = 600 }] }, group) => {
        const label = event.replace(/(?<=.)(?=[A-Z])/g, '_').toLowerCase()
        const key = `/<session-flags>/config.toml:${label}:${group}:0`
        const identity = { event_name: label, hooks: [{ async: false, command, timeout, type: 'command' }] }
        const hashed = JSON.stringify(identity) + (HABIT === 'other-hash' ? '!' : '')
        const currentHash = `sha256:${createHash('sha256').update(hashed).digest('hex')}`
        const trustStatus = state[key]?.trusted_hash === currentHash ? 'trusted' : 'untrusted'
        return { event, command, timeout, key, currentHash, trustStatus, enabled: true }
      }),
    )
  }

  /** Gives the `hookSpecificOutput` of the last hook that printed one. */
  async fire(event, fields, signal) {
    let output = {}
    for (const { command, timeout } of this.listed.filter(
      (hook) => hook.event === event && hook.trustStatus === 'trusted',
    )) {
      const input = JSON.stringify({ hook_event_name: event, ...fields })
      const { code, stdout } = await runProgram({
        command: `exec ${command}`,
        input,
        timeoutMs: timeout * 1000,
        signal,
      })
      if (code === 0) output = JSON.parse(stdout || '{}').hookSpecificOutput ?? output
    }
    return output
  }
}
