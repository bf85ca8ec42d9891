import { setTimeout as sleep } from 'node:timers/promises'
import { drainer, isRecord } from '@varlo/protocol'
import { isRunning } from '@varlo/protocol/node/isRunning'
import type { ZozuClient } from '../client/zozuClient'
import type { Env } from '../home'
import { runClient, runEnded } from './claims'
import { deliverToCodex, isThreadLoaded } from './codexDelivery'
import { forgetJoin, leave } from './leaving'
import { forgetWaiting, isStillJoined, type Join, readJoined, writeKeeperPid, writeWaiting } from './sessionFiles'
import { UNWATCHED_MS } from './texts'

const PROCESS_POLL_MS = 2000
const THREAD_POLL_MS = 10_000

export type KeeperEnd = 'left' | 'ended' | 'session_ended' | 'unwatched'

/** Keeps a joined run live for as long as its session lasts, and tells its hooks how many messages wait. */
export async function keep(env: Env, key: string): Promise<KeeperEnd> {
  const join = readJoined(env, key)
  if (!join) return 'left'
  await writeKeeperPid(env, key, process.pid)
  const client = runClient(join.session)
  const run = new AbortController()
  const onFailure = (error: unknown) => runEnded(error) && run.abort()

  const stopFollowing = followWaiting(join, client, onFailure)
  const end = await beatUntilOver(join, client, run.signal, onFailure)
  await stopFollowing()

  if (end === 'ended' && join.session.via === 'hooks') await leaveToHooks(join)
  if (end === 'ended') await forgetJoin(join)
  // Also when its file is gone: a login profile takes it along at its end. Else the room has ended the token already.
  else await leave(join, end === 'session_ended' ? end : 'left').catch(() => {})
  return end
}

/** Claude Code's next hook tells the session that it hears nothing any more, and then forgets the join. */
async function leaveToHooks(join: Join): Promise<void> {
  // Without a count, hooks ask the room.
  await forgetWaiting(join.env, join.key)
  // A session that is killed has no next hook.
  while (!whyOver(join)) await sleep(PROCESS_POLL_MS)
}

function followWaiting({ env, key, session }: Join, client: ZozuClient, onFailure: (error: unknown) => void) {
  const { via, codexHome, sessionRef } = session
  let waiting = 0
  let lastWrite = Promise.resolve()
  const delivery = drainer(
    async () => (via === 'codex' && codexHome && waiting > 0 ? deliverToCodex(client, codexHome, sessionRef) : 'done'),
    (ms) => sleep(ms, undefined, { ref: false }),
  )
  const onUpdate = (answer: unknown) => {
    if (!isRecord(answer) || typeof answer.waiting !== 'number') return
    waiting = answer.waiting
    lastWrite = lastWrite.then(() => writeWaiting(env, key, waiting)).catch(() => {})
    delivery.kick()
  }
  const stopWatch = client.watch('joined.waiting', {}, onUpdate, onFailure)
  return async () => {
    stopWatch()
    delivery.stop()
    await client.close()
    await lastWrite
  }
}

async function beatUntilOver(
  join: Join,
  client: ZozuClient,
  runOver: AbortSignal,
  onFailure: (error: unknown) => void,
) {
  const { heartbeatMs } = join.session
  const hasQuit = watchCodexThread(join)
  let beatAt = Date.now()
  while (true) {
    const end = runOver.aborted ? 'ended' : whyOver(join)
    if (end) return end
    if (await hasQuit()) return 'session_ended'
    if (Date.now() - beatAt >= heartbeatMs) {
      beatAt = Date.now()
      // A room that never answers must not keep us from noticing that the session has ended.
      await client.call('joined.heartbeat', {}, AbortSignal.timeout(heartbeatMs)).catch(onFailure)
    }
    await sleep(Math.min(PROCESS_POLL_MS, heartbeatMs))
  }
}

/** The process found for a Codex session is the server that all its sessions share, and that outlives `/quit`. */
function watchCodexThread({ session: { via, codexHome, sessionRef, heartbeatMs } }: Join): () => Promise<boolean> {
  // A session that takes no deliveries may never have been on that server.
  let wasLoaded = via === 'codex'
  let askedAt = 0
  return async () => {
    if (!codexHome || Date.now() - askedAt < Math.min(THREAD_POLL_MS, heartbeatMs)) return false
    askedAt = Date.now()
    const isLoaded = await isThreadLoaded(codexHome, sessionRef)
    wasLoaded ||= isLoaded === true
    return wasLoaded && isLoaded === false
  }
}

function whyOver(join: Join): KeeperEnd | undefined {
  const { harnessPid, joinedAt } = join.session
  if (!isStillJoined(join)) return 'left'
  if (harnessPid !== undefined) return isRunning(harnessPid) ? undefined : 'session_ended'
  return Date.now() - joinedAt >= UNWATCHED_MS ? 'unwatched' : undefined
}
