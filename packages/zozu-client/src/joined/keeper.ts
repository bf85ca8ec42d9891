import { setTimeout as sleep } from 'node:timers/promises'
import { drainer, isRecord } from '@varlo/protocol'
import { isRunning } from '@varlo/protocol/node/isRunning'
import type { ZozuClient } from '../client/zozuClient'
import type { Env } from '../home'
import { runClient, runEnded } from './claims'
import { deliverToCodex } from './codexDelivery'
import { forgetJoin, leave } from './leaving'
import { isStillJoined, type Join, readJoined, writeKeeperPid, writeWaiting } from './sessionFiles'
import { UNWATCHED_MS } from './texts'

const PROCESS_POLL_MS = 2000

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

  if (end === 'ended') await forgetJoin(join)
  else if (end !== 'left') await leave(join, end === 'unwatched' ? 'left' : end).catch(() => {})
  return end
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
  let beatAt = Date.now()
  while (true) {
    const end = runOver.aborted ? 'ended' : whyOver(join)
    if (end) return end
    if (Date.now() - beatAt >= heartbeatMs) {
      beatAt = Date.now()
      // A room that never answers must not keep us from noticing that the session has ended.
      await client.call('joined.heartbeat', {}, AbortSignal.timeout(heartbeatMs)).catch(onFailure)
    }
    await sleep(Math.min(PROCESS_POLL_MS, heartbeatMs))
  }
}

function whyOver(join: Join): KeeperEnd | undefined {
  const { harnessPid, joinedAt } = join.session
  if (!isStillJoined(join)) return 'left'
  if (harnessPid !== undefined) return isRunning(harnessPid) ? undefined : 'session_ended'
  return Date.now() - joinedAt >= UNWATCHED_MS ? 'unwatched' : undefined
}
