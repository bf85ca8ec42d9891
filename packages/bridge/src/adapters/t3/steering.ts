/*
 * Sends the commands that stop a thread, interrupt its run or change its mode. Each function waits
 * for the connection before it asks the scope for the thread id, so a thread withdrawn during that
 * wait is refused, and then looks at the known thread state before dispatching.
 */
import { randomUUID } from 'node:crypto'
import type { RuntimeMode } from '@varlo/protocol'
import type { T3Client } from './client'
import { T3Error } from './t3client'
import { modesOf, stateOf } from './threadRules'

const STOP_REASON = 'Stopped from Varlo Roda'

/** With a request id the room wants to know whether the thread was seen stopped. */
export async function stopThread({ connection, scope, states }: T3Client, ref: string, requestId?: string) {
  await connection.ready()
  const { rpc } = connection
  if (requestId && !connection.synced) throw connection.unavailable()
  const threadId = scope.sharedId(ref)
  // Gives `stopped` only for a call with a request id, on the connection it began with. A thread
  // with an open request doesn't count as stopped.
  const confirmed = () => {
    const thread = states.environment.threads.get(threadId)
    const isStopped = thread && !thread.pendingRuntimeRequest && stateOf(thread) === 'stopped'
    return requestId && connection.rpc === rpc && isStopped ? 'stopped' : undefined
  }
  if (confirmed()) return confirmed()

  // The room's request gives a fixed command id: `r1` becomes `varlo-room:stop:r1` each time, so a
  // repeated request carries the same id. Other calls get a random one.
  const command = {
    commandId: requestId ? `varlo-room:stop:${requestId}` : randomUUID(),
    threadId,
    reason: STOP_REASON,
  }
  const runId = states.environment.threads.get(threadId)?.activeRunId
  // Stopping the thread is preferred; without that capability only the active run is interrupted.
  // With neither, a call without a request id ends quietly.
  if (connection.config.environment.capabilities.threadStop)
    await connection.dispatch({ type: 'thread.stop', ...command })
  else if (runId) await connection.dispatch({ type: 'run.interrupt', ...command, runId })
  else if (requestId) throw new T3Error('t3_unavailable', 'T3 Code did not report an active run.')
  return confirmed()
}

export async function interruptTurn({ connection, scope, states }: T3Client, ref: string): Promise<boolean> {
  await connection.ready()
  const threadId = scope.sharedId(ref)
  connection.require()
  const runId = states.environment.threads.get(threadId)?.activeRunId
  if (!runId) return false
  await connection.dispatch({ type: 'run.interrupt', commandId: randomUUID(), threadId, runId, reason: STOP_REASON })
  return true
}

export async function setThreadMode({ connection, scope, states }: T3Client, ref: string, runtimeMode: RuntimeMode) {
  await connection.ready()
  const threadId = scope.sharedId(ref)
  // When the provider names no modes, `modes` is undefined and the choice is left to T3 Code.
  const modes = modesOf(connection.providerOf(states.environment.threads.get(threadId)))
  if (modes && !modes.includes(runtimeMode))
    throw new T3Error('rpc', `This thread's provider takes ${modes.join(', ')}.`)
  await connection.dispatch({ type: 'thread.runtime-mode.set', commandId: randomUUID(), threadId, runtimeMode })
}
