import { CliError } from '../errors'
import type { Env } from '../home'
import { type Join, type JoinedSession, listJoined, readJoined, sessionKey } from './sessionFiles'

export function sessionFromEnv(env: Env): { harness: string; sessionRef: string } | undefined {
  if (env.CLAUDE_CODE_SESSION_ID) return { harness: 'claude-code', sessionRef: env.CLAUDE_CODE_SESSION_ID }
  if (env.CODEX_THREAD_ID) return { harness: 'codex', sessionRef: env.CODEX_THREAD_ID }
  return undefined
}

/** Under which a join of the session that the environment names is kept. */
export function keyFromEnv(env: Env): string | undefined {
  const named = sessionFromEnv(env)
  return named && sessionKey(named.harness, named.sessionRef)
}

/**
 * The joined session that this command runs in: the nearest above it. Where the environment names a session, only a join
 * that was made in that one counts. Any other belongs to what this session was started from, such as an editor's agent.
 */
export async function currentJoined(env: Env): Promise<Join | undefined> {
  const named = keyFromEnv(env)
  const join = named === undefined ? undefined : readJoined(env, named)
  const isMadeHere = ({ key, session }: Join) => named === undefined || key === named || session.madeIn === named
  const nearest = await nearestAbove(listJoined(env).filter(isMadeHere))
  if (nearest || !join) return nearest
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

/** Nothing where two have joined from one process: neither may speak as the other. */
async function nearestAbove(joins: Join[]): Promise<Join | undefined> {
  if (joins.every(({ session }) => session.harnessPid === undefined)) return undefined
  for (const pid of await ancestors()) {
    const [nearest, ...others] = joins.filter(({ session }) => session.harnessPid === pid)
    if (nearest) return others.length === 0 ? nearest : undefined
  }
  return undefined
}

/** A hook's parent is the harness itself, so hooks seldom have to load this. */
async function ancestors(): Promise<number[]> {
  return (await import('./harnessProcess')).ancestors()
}
