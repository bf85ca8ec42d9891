import { uptime } from 'node:os'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { startingLocalRoom } from '../builtInRoom'
import type { ZozuClient } from '../client/zozuClient'
import { CliError } from '../errors'
import type { Env } from '../home'
import { runClient, runEnded } from './claims'
import { isKeeper, stopKeeper } from './keeperProcess'
import { releaseJoin } from './registration'
import { type Join, listJoined, readJoined, readKeeperPid, removeJoinedFiles } from './sessionFiles'
import { UNWATCHED_MS } from './texts'

/** Ends the run in the room, and forgets it here even when the room can't be told. */
export async function leave(join: Join, reason: 'left' | 'session_ended'): Promise<void> {
  try {
    await runClient(join.session).call('joined.leave', { reason })
  } catch (error) {
    if (!runEnded(error)) throw error
  } finally {
    await forgetJoin(join)
    await forgetLostJoins(join.env)
  }
}

/** After a power cut nobody is left to take a session's hooks and token off this computer. */
export async function forgetLostJoins(env: Env): Promise<void> {
  for (const join of listJoined(env)) {
    // Whoever comes next tries again.
    if (await isLost(join)) await forgetJoin(join).catch(() => {})
  }
}

/** Takes a join's hooks, files and keeper off this computer, unless the session has joined again since. */
export async function forgetJoin(join: Join): Promise<void> {
  const { env, key, session } = join
  const saved = readJoined(env, key)
  if (saved && saved.session.token !== session.token) return
  const keeperPid = readKeeperPid(env, key)
  try {
    await releaseJoin(join)
  } catch {
    // Hooks that stay behind find no session, and do nothing.
    await stopKeeper(keeperPid, key)
    await removeJoinedFiles(env, key)
  }
}

async function isLost({ env, key, session: { harnessPid, joinedAt } }: Join): Promise<boolean> {
  const hasRestarted = joinedAt < Date.now() - uptime() * 1000
  const isOver = harnessPid === undefined ? Date.now() - joinedAt >= UNWATCHED_MS : !isRunning(harnessPid)
  if (!hasRestarted && !isOver) return false
  const keeperPid = readKeeperPid(env, key)
  return keeperPid === undefined || !(await isKeeper(keeperPid, key))
}

/** Calls the room as the run. When its token has stopped working, the join is forgotten. */
export async function asRun<T>(join: Join, call: (client: ZozuClient) => Promise<T>): Promise<T> {
  try {
    return await call(runClient(join.session, startingLocalRoom(join.env)))
  } catch (error) {
    if (!runEnded(error)) throw error
    await forgetJoin(join)
    throw new CliError('not_joined', `${error.message} This session is no longer joined.`, { cause: error })
  }
}
