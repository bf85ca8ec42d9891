import { CliError } from '../errors'
import type { Env } from '../home'
import { type Join, type JoinedSession, listJoined, readJoined, sessionKey } from './sessionFiles'

const HARNESSES_WITH_VARIABLE = ['claude-code', 'codex']

export function sessionFromEnv(env: Env): { harness: string; sessionRef: string } | undefined {
  if (env.CLAUDE_CODE_SESSION_ID) return { harness: 'claude-code', sessionRef: env.CLAUDE_CODE_SESSION_ID }
  if (env.CODEX_THREAD_ID) return { harness: 'codex', sessionRef: env.CODEX_THREAD_ID }
  return undefined
}

/** The joined session that this command runs in: the one its harness names, else the only one above it. */
export async function currentJoined(env: Env): Promise<Join | undefined> {
  const named = sessionFromEnv(env)
  if (!named) return onlyJoinAbove(env)
  const join = readJoined(env, sessionKey(named.harness, named.sessionRef))
  // An agent that is built on one of these has its variable, and joins under its own name.
  if (!join) return onlyJoinAbove(env, HARNESSES_WITH_VARIABLE)
  if (await startedFromHarness(join.session)) return join
  throw new CliError(
    'not_joined',
    `${join.session.label} joined from process ${join.session.harnessPid}, and this command wasn't started from it, ` +
      "so it can't act as that run. Run it in that session.",
  )
}

/** Any program can set a session's id in a variable; the chain of parents comes from the system. */
export async function startedFromHarness({ harnessPid }: JoinedSession): Promise<boolean> {
  return harnessPid === undefined || harnessPid === process.ppid || (await ancestors()).includes(harnessPid)
}

async function onlyJoinAbove(env: Env, except: string[] = []): Promise<Join | undefined> {
  const watched = listJoined(env).filter(
    ({ session: { harnessPid, harness } }) => harnessPid !== undefined && !except.includes(harness),
  )
  if (watched.length === 0) return undefined
  const pids = new Set<number | undefined>(await ancestors())
  const above = watched.filter(({ session }) => pids.has(session.harnessPid))
  return above.length === 1 ? above[0] : undefined
}

/** A hook's parent is the harness itself, so hooks seldom have to load this. */
async function ancestors(): Promise<number[]> {
  return (await import('./harnessProcess')).ancestors()
}
