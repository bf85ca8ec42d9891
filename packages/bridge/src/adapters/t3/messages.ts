/*
 * Puts messages with their files into threads that already exist. A driver's message starts a turn
 * at once or is answered with busy; messages claimed for a run are fitted to its state, so they
 * start a turn, steer the present one or queue behind it. Both ways upload before they dispatch,
 * and ask the scope anew after waits, since sharing can end while files are on their way.
 */
import { type RunMessageHow, ZOZU_MESSAGE_PREFIX } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { ThreadDeliveryError, type ThreadText } from '../threadTypes'
import type { T3Client } from './client'
import type { T3Projection } from './records'
import { isT3Error } from './t3client'
import { finalStateOf, steersCleanly } from './threadRules'
import { uploadToT3 } from './uploads'

const ACTIVE_RUN = ['preparing', 'starting', 'running', 'waiting']
const FROM_PERSON = { type: 'message.dispatch', createdBy: 'user', creationSource: 'web' }

type DispatchMode = { type: 'start_immediately' | 'queue_after_active' | 'steer_active'; targetRunId?: string }

/**
 * A driver's own message. Its ids are made from the room's, so that T3 Code takes a repeat only once. None goes into T3
 * Code's own queue: it would run at the end of the turn, whoever may still write by then.
 */
export async function sendMessage(client: T3Client, ref: string, message: ThreadText & { messageId: string }) {
  const { connection, scope, states, turns } = client
  const { messageId, text, files = [] } = message
  await connection.ready()
  const rpc = connection.require()
  // Asked before the upload to spare it, and again afterwards because a turn may have begun
  // meanwhile.
  if (turns.isRunning(scope.sharedId(ref))) return 'busy'
  const attachments = await uploadToT3(rpc, connection.session.url, files)
  // Only a thread that the environment doesn't list costs a projection, which tells whether it was
  // put away.
  if (!states.environment.threads.has(scope.sharedId(ref)))
    requireOpen(await connection.projection(scope.sharedId(ref)))
  if (!message.wanted()) throw new Error('The message was no longer wanted when its files were in.')
  const threadId = scope.sharedId(ref)
  if (turns.isRunning(threadId)) return 'busy'
  const command = {
    ...FROM_PERSON,
    commandId: `varlo-room:message:${messageId}`,
    threadId,
    messageId: ZOZU_MESSAGE_PREFIX + messageId,
    text,
    attachments,
    dispatchMode: { type: 'start_immediately' },
  }
  await turns.begin(threadId, () => connection.dispatch(command))
  return 'sent'
}

/** One claim of the messages that people wrote to the run. */
export async function deliverMessages(
  { connection, scope, states, turns }: T3Client,
  ref: string,
  { id, text, files = [], wanted }: ThreadText & { id: string },
): Promise<RunMessageHow | 'busy'> {
  // Set just before the dispatch, so that the catch can tell a message that never went out from
  // one that may have arrived.
  let hasLeft = false
  try {
    await connection.ready()
    const rpc = connection.require()
    const projection = await connection.projection(scope.sharedId(ref))
    requireOpen(projection)
    // This projection was needed anyway, so the thread's hearing is settled from it without
    // another read.
    states.hearing.learn(projection, states.environment.threads.get(scope.sharedId(ref)))
    const dispatchMode = dispatchModeFor(projection, files.length > 0)
    // Decided before the upload, so that a busy thread costs no files.
    if (dispatchMode.type === 'queue_after_active' && turns.isRunning(scope.sharedId(ref))) return 'busy'
    const attachments = await uploadToT3(rpc, connection.session.url, files)
    if (!wanted()) throw new Error('The run was stopped before its messages were sent.')
    const ids = { commandId: `varlo-room:run-message:${id}`, messageId: `${ZOZU_MESSAGE_PREFIX}run:${id}` }
    const command = { ...FROM_PERSON, ...ids, threadId: scope.sharedId(ref), text, attachments, dispatchMode }
    hasLeft = true
    // Uses the connection that took the files, even if a newer one exists by now.
    const dispatch = () => connection.dispatch(command, rpc)
    await (dispatchMode.type === 'start_immediately' ? turns.begin(command.threadId, dispatch) : dispatch())
    return dispatchMode.type === 'steer_active' ? 'mid_task' : 'next_turn'
  } catch (error) {
    // The flag is true only if the command had gone out and the failure wasn't an rpc error. In
    // that case the message may have been taken.
    throw new ThreadDeliveryError(messageOf(error), hasLeft && !isT3Error(error, 'rpc'))
  }
}

/** T3 Code would take a message into a thread that was put away, and begin work in it where nobody looks. */
function requireOpen({ thread }: T3Projection): void {
  if (finalStateOf(thread)) throw new Error('This thread was archived or deleted in T3 Code.')
}

function dispatchModeFor(projection: T3Projection, hasFiles: boolean): DispatchMode {
  const { runs, providerTurns, providerThreads, providerSessions } = projection
  // The last active run counts; without one there is nothing to steer or wait for.
  const run = runs.findLast(({ status = '' }) => ACTIVE_RUN.includes(status))
  if (!run) return { type: 'start_immediately' }
  // A run is active before its turn runs, for instance while preparing, and then there is no turn
  // to steer.
  const isRunning = providerTurns.some((turn) => turn.runAttemptId === run.activeAttemptId && turn.status === 'running')
  // Abilities belong to the session, which is reached from the run through its provider thread.
  const sessionId = providerThreads.find(({ id }) => id === run.providerThreadId)?.providerSessionId
  const turns = providerSessions.find(({ id }) => id === sessionId)?.capabilities.turns
  // A message with files is never steered in; it queues even when the session could take text
  // during the turn.
  const canSteer = isRunning && steersCleanly(turns) && !hasFiles
  return canSteer ? { type: 'steer_active', targetRunId: run.id } : { type: 'queue_after_active' }
}
