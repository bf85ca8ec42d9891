/*
 * Subscribes to one or more events of a remote MCP server and handles their deliveries until a
 * stop signal, the event limit or a termination. `subscribe` checks the options, opens the saved
 * state, starts one receiver for all streams and then subscribes them one by one. Deliveries pass
 * through one queue into `handleIncomingEvent`, which prints the event and may run the `--exec`
 * command. The callbacks share `life`, whose abort ends the whole command, and leave a failed save
 * or a termination in variables that are read after shutdown.
 */
import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import { Queue } from '@varlo/protocol/queue'
import { CliError } from '../../errors'
import { printable } from '../../events/eventLine'
import { switchUnder, whenStopped } from '../../events/stopping'
import { MAX_REMOTE_JSON_BYTES, runWakeExec } from '../../events/wakeCommand'
import type { EventMeta } from '../../remoteEvents/incomingEvents'
import { openRemoteState } from '../../remoteEvents/remoteState'
import {
  type RemoteSubscription,
  type SubscriptionOptions,
  subscribeRemoteMcpWebhook,
} from '../../remoteEvents/subscription'
import type { TerminationError } from '../../webhooks/delivery'
import { startMcpWebhookReceiver } from '../../webhooks/receiver'
import type { RemoteEvent } from '../../webhooks/remoteEvent'
import type { CommandContext } from '../context'
import { formatRemoteEventLine } from './remoteLines'
import { resolveRemoteMcpClient } from './remoteOptions'
import { readSubscribeOptions, type SubscribeOptions } from './subscribeOptions'

export async function subscribe(context: CommandContext, names: string[], options: SubscribeOptions): Promise<void> {
  const { streams, terms, receiving, maxEvents, stateFile } = readSubscribeOptions(names, options)
  const client = await resolveRemoteMcpClient(context, options)
  const planned = await Promise.all(
    streams.map(async (stream) => ({
      ...stream,
      ...(await openRemoteState(stateFile, client.url, stream, stream.cursor)),
    })),
  )
  const receiver = await startMcpWebhookReceiver(receiving)
  const { signal, cleanup } = context.makeStopSignal()
  // Ending has two levels. The limit and a termination abort `life`, which refuses further
  // deliveries. A running `--exec` command is given `signal` instead, so that reaching the limit
  // doesn't cancel it.
  const life = switchUnder(signal)
  const handling = new Queue()
  const subscriptions: RemoteSubscription[] = []
  let handledCount = 0
  let saveFailure: unknown
  let termination: TerminationError | undefined

  async function handleInTurn(event: RemoteEvent, meta: EventMeta): Promise<void> {
    if (life.signal.aborted) {
      throw new Error('Subscription is stopping; refusing late delivery so it is not falsely acknowledged.')
    }
    await handleIncomingEvent(context, options, event, meta, signal)
    // Only an event whose handling succeeded counts, so a refused delivery uses up nothing of the
    // limit. Without a limit `maxEvents` is undefined and never equals the count.
    if (++handledCount === maxEvents) life.abort()
  }

  async function subscribeTo({ save, ...stream }: (typeof planned)[number]): Promise<void> {
    const lines = linesOf(context, streams.length > 1 ? stream.name : undefined)
    const subscription = await subscribeRemoteMcpWebhook(client, {
      ...stream,
      ...terms,
      ...lines,
      receiver,
      signal,
      onEvent: (event, meta) => handling.run(() => handleInTurn(event, meta)),
      async onTerminated(error, subscriptionId) {
        // The first termination is kept. One without an error becomes an empty object, since the
        // check after shutdown needs something truthy to fail the command.
        termination ??= error ?? {}
        await lines.onTerminated(error, subscriptionId)
        life.abort()
      },
      async onStatePersist(exportState) {
        // A failure is thrown on, and also kept for one last try after shutdown. A later save that
        // resolves with undefined clears it.
        saveFailure = await save(exportState).catch((error: unknown) => error)
        if (saveFailure) throw saveFailure
      },
    })
    subscriptions.push(subscription)
    const { id, callbackUrl, path, cursor, refreshBefore } = subscription
    const line = lines.record('subscribed', { url: client.url, id, callbackUrl, path, cursor, refreshBefore })
    await context.print(line, `Subscribed to ${stream.name} (id ${id}) at ${callbackUrl}`)
  }

  try {
    for (const stream of planned) if (!life.signal.aborted) await subscribeTo(stream)
    await whenStopped(life.signal)
  } catch (error) {
    // After a stop signal an error counts as part of stopping, so the command doesn't fail. The
    // cleanup below still runs.
    if (signal.aborted) return
    throw error
  } finally {
    // Comes first, so that a delivery arriving while things close is refused by `handleInTurn`.
    life.abort()
    await Promise.all(subscriptions.map((subscription) => subscription.close()))
    // It answers the delivery in hand, whose state is saved before that.
    await receiver.close()
    cleanup()
  }
  // The first subscription is enough, because `--state-file` is refused with several events. If
  // this save fails too, its error ends the command.
  if (saveFailure) await subscriptions[0]?.save()
  if (termination) {
    throw new CliError('terminated', termination.message || 'Subscription terminated by remote MCP server.')
  }
}

/** A failure refuses the delivery, so that the server sends it again. */
async function handleIncomingEvent(
  { env, json, out, err, print }: CommandContext,
  { exec, failOnExecError }: SubscribeOptions,
  event: RemoteEvent,
  { source, subscriptionId }: EventMeta,
  stop: AbortSignal,
): Promise<void> {
  // Printed before the command runs, so an event whose command made the delivery fail is printed
  // again when it comes again.
  await print({ type: 'event', at: now(), source, subscriptionId, event }, formatRemoteEventLine(event, source))
  if (!exec) return
  const bytes = String(Buffer.byteLength(JSON.stringify(event)))
  const variables = { VARLO_EVENT_BYTES: bytes, VARLO_EVENT_SOURCE: source, VARLO_SUBSCRIPTION_ID: subscriptionId }
  const result = await runWakeExec(exec, event, env, { variables, maxJsonBytes: MAX_REMOTE_JSON_BYTES, stop })
  if (json()) await out(jsonLine({ type: 'handled', at: now(), source, event, ...result }))
  else await Promise.all([out(result.stdout), err(result.stderr)])
  // A cancelled command always refuses the delivery. A plain non-zero exit does so only with
  // `--fail-on-exec-error`; otherwise the event counts as handled.
  if (result.cancelled) throw new Error('Handler cancelled during shutdown.')
  if (failOnExecError && result.exitCode !== 0) throw new Error(`--exec exited with code ${result.exitCode}`)
}

/** What a subscription says of its work in the background. `name` tells several apart. */
function linesOf({ json, out, err }: CommandContext, name: string | undefined) {
  const record = (type: string, facts: object) => ({ type, name, at: now(), ...facts })

  async function tell(type: string, facts: object, words?: string): Promise<void> {
    // Without `words` nothing is said outside JSON mode, which is why renewals show up only there.
    if (json()) await out(jsonLine(record(type, facts)))
    else if (words) await err(`${printable(`events subscribe${name ? ` (${name})` : ''}: ${words}`)}\n`)
  }

  const listeners: Pick<SubscriptionOptions, 'onGap' | 'onRenewed' | 'onTerminated' | 'onError'> = {
    onGap: (gap) =>
      tell('gap', gap, `gap from cursor ${gap.cursor} (recovered ${gap.recovered}, truncated=${gap.truncated})`),
    onRenewed: (renewal) => tell('renewed', renewal),
    onTerminated(error, subscriptionId) {
      const why = error?.message ? ` (${error.code ?? ''}: ${error.message})` : ''
      return tell('terminated', { subscriptionId, error }, `terminated by server${why}`)
    },
    onError: (error) => tell('error', { message: messageOf(error) }, messageOf(error)),
  }
  return { ...listeners, record }
}

function now(): string {
  return new Date().toISOString()
}
