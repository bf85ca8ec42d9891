import { v } from 'convex/values'
import { whichPerson } from '../client/people'
import type { ZozuClient } from '../client/zozuClient'
import { usageError } from '../errors'
import type { Env } from '../home'
import { runClient } from './claims'
import { keyFromEnv, sessionFromEnv } from './currentJoin'
import { findHarnessProcess } from './harnessProcess'
import { chooseHearing } from './hearing'
import { startKeeperProcess, stopKeeper } from './keeperProcess'
import { forgetJoin, forgetLostJoins } from './leaving'
import { registerJoin, type WantedHooks } from './registration'
import { type Join, type JoinedSession, readJoined, readKeeperPid, sessionKey, writeTurn } from './sessionFiles'
import { readSettings } from './settingsFile'
import { joinedText, unwatchedNote } from './texts'

export interface JoinOptions {
  team?: string
  title?: string
  harness?: string
  session?: string
  open?: boolean
  channel?: boolean
  hooks: boolean
}

interface Surroundings {
  env: Env
  cwd: string
  /** The join is the only step that uses the person's own sign-in. */
  signIn(): Promise<ZozuClient>
}

const HEARING_BY_WAY = { hooks: 'mid_task', codex: 'mid_task', channel: 'between_turns', inbox: 'none' } as const

const vStartedRun = v.object({
  token: v.string(),
  runId: v.optional(v.string()),
  label: v.string(),
  teamId: v.optional(v.string()),
  team: v.optional(v.string()),
  heartbeatMs: v.number(),
  open: v.optional(v.boolean()),
})

/** Makes the agent session that this command runs in a live run. All that can be checked is, before the run starts. */
export async function joinSession(options: JoinOptions, { env, cwd, signIn }: Surroundings) {
  const harness = chooseHarness(options, env)
  const person = await signIn()
  const teamId = options.team === undefined ? undefined : await findTeam(person, options.team.trim())
  const namesSession = sessionFromEnv(env)?.harness === harness
  const harnessProcess = await findHarnessProcess(harness, { namesSession })
  const sessionRef = chooseSessionRef(harness, env, options.session, harnessProcess?.pid)
  const { via, hooks, codexHome, note } = await chooseHearing(harness, options, {
    env,
    cwd,
    sessionRef,
    harnessProcess,
  })
  if (hooks) await readSettings(hooks.file)

  const hearing = HEARING_BY_WAY[via]
  const wish = { teamId, harness, sessionRef, hearing, title: options.title, open: options.open || undefined }
  const run = await person.ask('joined.start', wish, vStartedRun)
  const session: JoinedSession = {
    url: person.url,
    token: run.token,
    runId: run.runId,
    label: run.label,
    teamId: run.teamId,
    team: run.teamId && (run.team ?? ''),
    harness,
    sessionRef,
    hearing,
    via,
    heartbeatMs: run.heartbeatMs,
    harnessPid: harnessProcess?.pid,
    codexHome,
    madeIn: keyFromEnv(env),
    joinedAt: Date.now(),
  }
  const join = await settleIn({ env, key: sessionKey(harness, sessionRef), session }, hooks)
  const isOpen = run.open === true
  const lines = [joinedText(join.session, isOpen), !harnessProcess && unwatchedNote(harness), note]
  return { join, isOpen, text: lines.filter(Boolean).join('\n') }
}

function chooseHarness(options: JoinOptions, env: Env): string {
  const harness = (options.harness ?? sessionFromEnv(env)?.harness)?.trim().toLowerCase()
  if (harness) return harness
  throw usageError(
    "Can't tell which agent this is: neither CLAUDE_CODE_SESSION_ID (Claude Code) nor CODEX_THREAD_ID (Codex) is set. " +
      'Pass --harness <name>, such as --harness grok-build.',
  )
}

async function findTeam(person: ZozuClient, wanted: string): Promise<string> {
  const { teams } = await whichPerson(person)
  const [match, ...others] = teams.filter(
    ({ teamId, name }) => teamId === wanted || name.toLowerCase() === wanted.toLowerCase(),
  )
  if (match && others.length === 0) return match.teamId
  const yours = teams.map(({ name, teamId }) => `${name} (${teamId})`).join(', ') || 'none yet'
  throw usageError(`${match ? 'Several' : 'None'} of your teams match "${wanted}". Yours: ${yours}. Pass the teamId.`)
}

/** Later commands have to find the session again, by its variable or by the process above them. */
function chooseSessionRef(harness: string, env: Env, given?: string, harnessPid?: number): string {
  const named = sessionFromEnv(env)
  if (named?.harness === harness) return named.sessionRef
  if (harnessPid !== undefined) return given || `pid-${harnessPid}`
  throw usageError(
    "Can't tell which session this is: no program above this command is one. Run it from the agent's own.",
  )
}

/** When this fails, the run is ended again: it would look live to the team while nothing here hears it. */
async function settleIn(started: Join, hooks?: WantedHooks): Promise<Join> {
  const { env, key, session } = started
  try {
    await stopKeeper(readKeeperPid(env, key), key)
    await forgetLostJoins(env)
    const join = await registerJoin(started, hooks)
    await writeTurn(env, key, { turn: 'working' })
    await startKeeperProcess(key, env)
    return join
  } catch (error) {
    await Promise.allSettled([
      runClient(session).call('joined.leave', { reason: 'left' }),
      // An earlier join's record is as dead as this one: starting the run has replaced its token.
      forgetJoin(readJoined(env, key) ?? started),
    ])
    throw error
  }
}
