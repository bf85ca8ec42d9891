import { setTimeout as sleep } from 'node:timers/promises'
import { type DrainResult, drainer } from '@varlo/protocol/drain'
import { isRecord } from '@varlo/protocol/isRecord'
import type { ZozuClient } from '../client/zozuClient'
import type { Env } from '../home'
import { announceChannel, forgetChannel } from '../joined/channelAnnouncement'
import { formatDeliveries, runClient, runEnded, settleTaken, take } from '../joined/claims'
import { startedFromHarness } from '../joined/currentJoin'
import { type JoinedSession, readJoined, sessionKey } from '../joined/sessionFiles'

const LOOK_MS = 2000

interface Notifier {
  notification(notification: { method: string; params: Record<string, unknown> }): Promise<void>
}

interface Served {
  session: JoinedSession
  client: ZozuClient
}

/** Pushes the room messages of this Claude Code session's joined run into it, until the returned function is called. */
export function startChannel(server: Notifier, env: Env): () => void {
  const sessionRef = env.CLAUDE_CODE_SESSION_ID
  if (!sessionRef) return () => {}
  const savedJoin = () => readJoined(env, sessionKey('claude-code', sessionRef))?.session
  const pushing = drainer(push, (ms) => sleep(ms, undefined, { ref: false }))
  let served: Served | undefined
  let isStopped = false

  async function keepLooking(): Promise<void> {
    while (!isStopped) {
      // Whatever failed, the next look starts over.
      await look().catch(() => stopServing(served))
      await sleep(LOOK_MS, undefined, { ref: false })
    }
  }

  async function look(): Promise<void> {
    const session = savedJoin()
    if (served && sameChannelJoin(served.session, session)) return
    stopServing(served)
    if (session?.via !== 'channel' || !(await startedFromHarness(session))) return
    if (isStopped || !sameChannelJoin(session, savedJoin())) return
    const join = { session, client: runClient(session) }
    served = join
    join.client.watch(
      'joined.waiting',
      {},
      (update) => isRecord(update) && Number(update.waiting) > 0 && pushing.kick(),
      (error) => runEnded(error) && stopServing(join),
    )
  }

  async function push(): Promise<DrainResult> {
    const join = served
    if (!join) return 'done'
    const { session, client } = join
    const taken = await take(client, 'next_turn')
    if (taken === 'ended') stopServing(join)
    if (typeof taken === 'string') return taken === 'failed' ? 'retry' : 'done'
    if (!sameChannelJoin(session, savedJoin())) stopServing(join)
    const meta = { message_ids: taken.messages.map(({ messageId }) => messageId).join(','), run: session.label }
    const notification = { method: 'notifications/claude/channel', params: { content: formatDeliveries(taken), meta } }
    const sent = () =>
      server.notification(notification).then(
        () => true,
        () => false,
      )
    const isSent = served === join && (await sent())
    await settleTaken(client, taken, isSent ? 'ack' : 'release')
    if (served !== join) return 'done'
    if (!isSent) return 'retry'
    return taken.waiting > 0 ? 'more' : 'done'
  }

  function stopServing(join: Served | undefined): void {
    if (served === join) served = undefined
    join?.client.close().catch(() => {})
  }

  announceChannel(env, sessionRef)
  void keepLooking()
  return () => {
    isStopped = true
    pushing.stop()
    stopServing(served)
    forgetChannel(env, sessionRef)
  }
}

function sameChannelJoin(served: JoinedSession, read: JoinedSession | undefined): boolean {
  const { token, url, harnessPid } = served
  return read?.via === 'channel' && read.token === token && read.url === url && read.harnessPid === harnessPid
}
