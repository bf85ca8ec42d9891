import { jsonLine } from '@varlo/protocol/json'
import { startingLocalRoom } from '../builtInRoom'
import type { Fetch } from '../client/requests'
import { isCliSignInToken, ZozuClient } from '../client/zozuClient'
import { zozuCredentials } from '../config'
import { CliError } from '../errors'
import type { Env } from '../home'
import { harmless } from './harmless'
import { makeStopSignal } from './stopSignal'
import { processStreams, type Streams } from './streams'

/** Each member replaces one piece of the real process. */
export interface Io extends Partial<Streams> {
  env?: Env
  cwd?: string
  fetch?: Fetch
  openBrowser?(link: string): Promise<void>
  sleep?(ms: number): Promise<unknown>
  /** Stops the commands that run until stopped, in place of SIGINT and SIGTERM. */
  signal?: AbortSignal
}

export type CommandContext = ReturnType<typeof commandContext>

const NOT_SIGNED_IN =
  'Not signed in. Run `varlo login` to sign in as yourself, or `varlo login --key <agent key>` for an agent, ' +
  'or set VARLO_AGENT_KEY.'

/** What every command is given. `json` tells whether `--json` was passed. */
export function commandContext(io: Io, json: () => boolean) {
  const env = io.env ?? process.env
  const surroundings = { ...processStreams, env, cwd: process.cwd(), fetch: startingLocalRoom(env), ...io }

  async function clientOr(failure: CliError, isUsable = (_key: string) => true): Promise<ZozuClient> {
    const { url, key } = await zozuCredentials(env)
    if (!url || !key || !isUsable(key)) throw failure
    return new ZozuClient({ url, key, fetch: surroundings.fetch })
  }

  function printText(text: string): Promise<void> {
    return surroundings.out(harmless(`${text}\n`))
  }

  /** With `--json` the value on one line, else the text for people. */
  function print(value: unknown, text = renderResult(value)): Promise<void> {
    return json() ? surroundings.out(jsonLine(value)) : printText(text)
  }

  return {
    ...surroundings,
    json,
    print,
    printText,
    exitCode: 0,
    makeStopSignal: () => makeStopSignal(io.signal),
    makeClient: (code = 'not_configured', refusal = NOT_SIGNED_IN) => clientOr(new CliError(code, refusal)),
    /** For what only a person may do; `refusal` says so to everyone else. */
    personClient: (refusal: string) => clientOr(new CliError('not_signed_in', refusal), isCliSignInToken),
  }
}

function renderResult(result: unknown): string {
  if (typeof result === 'string') return result
  return result === null || result === undefined ? 'ok' : JSON.stringify(result, null, 2)
}
