/*
 * Runs a local webhook receiver that prints each event or hands it to the `--exec` command, until
 * a stop signal or the event limit. Options, secrets and the saved replay state are read before
 * the receiver starts. A delivery then goes through `onEvent`, which claims a slot and handles the
 * event in a queue, and through `onAccepted`, which saves the replay state and counts it. Both
 * share the two counters and `life`, whose abort leads to the shutdown at the end of
 * `runWebhookReceiverCli`.
 */
import { readFile } from 'node:fs/promises'
import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import { decodeWhsecSecret, generateWhsecSecret, SECRET_FORM } from '@varlo/protocol/node/webhookSignatures'
import { Queue } from '@varlo/protocol/queue'
import { usageError } from '../../errors'
import { printable } from '../../events/eventLine'
import { StateStore } from '../../events/state/stateStore'
import { switchUnder, whenStopped } from '../../events/stopping'
import { idVariables, MAX_REMOTE_JSON_BYTES, runWakeExec } from '../../events/wakeCommand'
import type { Env } from '../../home'
import type { WebhookHook } from '../../webhooks/delivery'
import { hookPath, startMcpWebhookReceiver, WELL_KNOWN_PATH } from '../../webhooks/receiver'
import type { RemoteEvent } from '../../webhooks/remoteEvent'
import { McpWebhookReplayGuard } from '../../webhooks/replayGuard'
import { loadReplayState } from '../../webhooks/replayStateFile'
import type { CommandContext } from '../context'
import { eventLimitOption } from '../options'
import { parsePort } from './remoteOptions'

interface ReceiverOptions {
  host?: string
  port?: string
  path?: string
  secret?: string
  secretFile?: string
  oldSecret?: string[]
  stateFile?: string
  wellKnown?: boolean
  exec?: string
  once?: boolean
  maxEvents?: string
}

/** Takes the deliveries of subscriptions that somebody made elsewhere. It needs no sign-in and never asks the room. */
export async function runWebhookReceiverCli(context: CommandContext, options: ReceiverOptions): Promise<void> {
  const { host, wellKnown, stateFile, exec } = options
  const port = parsePort(options.port)
  // Without a limit the comparisons below work unchanged, as no count reaches infinity.
  const maxEvents = eventLimitOption(options) ?? Number.POSITIVE_INFINITY
  const { secrets, generatedSecret } = await readSecrets(options, context.env)
  // Both would answer on the same path. The typed path is compared in the form `hookPath` gives
  // it.
  if (wellKnown && hookPath(options.path ?? '') === WELL_KNOWN_PATH) {
    throw usageError(`--path cannot be ${WELL_KNOWN_PATH} when --well-known is enabled.`)
  }
  const replay = new McpWebhookReplayGuard(stateFile && (await loadReplayState(stateFile)))
  const store = stateFile ? new StateStore(stateFile) : undefined
  const receiver = await startMcpWebhookReceiver({ host, port, wellKnown })
  const { signal, cleanup } = context.makeStopSignal()
  const life = switchUnder(signal)
  const waking = new Queue()
  // Events that are let in and haven't failed: deliveries overlap, and no more than the limit may be handled.
  let admittedCount = 0
  let handledCount = 0

  // Throws the error on, so the delivery still fails, but its slot is free for another try.
  function giveSlotBack(error: unknown): never {
    admittedCount--
    throw error
  }

  const hook: WebhookHook = {
    ...noticesOf(context),
    secrets: () => secrets,
    replay,
    async onEvent(event, subscriptionId) {
      // With a limit of 1, a second delivery is refused while the first is still being handled. If
      // the first then fails, the count falls back to 0 and either of them may be sent again and
      // let in.
      if (life.signal.aborted || admittedCount >= maxEvents) {
        throw new Error('Receiver is shutting down after reaching --max-events.')
      }
      // Raised before the first `await`, so that an overlapping delivery already sees the slot as
      // taken.
      admittedCount++
      // The command gets the outer `signal`, not that of `life`, so reaching the limit doesn't
      // cancel it.
      await waking.run(() => handleEvent(context, { exec, event, subscriptionId }, signal)).catch(giveSlotBack)
    },
    async onAccepted(kind) {
      const isEvent = kind === 'event'
      // An event counts as handled only once the replay state is saved. A failed save gives its
      // slot back; for other kinds, which hold no slot, the error simply passes on. Without a
      // state file the whole chain is skipped.
      await store?.save(() => replay.state).catch(isEvent ? giveSlotBack : undefined)
      if (isEvent && ++handledCount >= maxEvents) life.abort()
    },
  }

  try {
    // Inside the `try`, so that a failure to add the hook still closes the running receiver.
    const { url, path } = receiver.add(hook, options.path)
    const wellKnownUrl = wellKnown ? receiver.baseUrl + WELL_KNOWN_PATH : undefined
    const lines = [
      `Webhook receiver listening on ${url}`,
      wellKnownUrl && `Well-known discovery: ${wellKnownUrl}`,
      generatedSecret && `Generated signing secret: ${generatedSecret}`,
    ]
    const ready = { type: 'ready', url, path, port: receiver.port, wellKnownUrl, generatedSecret }
    await context.print(ready, lines.filter(Boolean).join('\n'))
    await whenStopped(life.signal)
  } finally {
    await receiver.close()
    cleanup()
  }
}

async function readSecrets({ secret, secretFile, oldSecret = [] }: ReceiverOptions, env: Env) {
  if (secret !== undefined && secretFile !== undefined)
    throw usageError('Pass either --secret or --secret-file, not both.')
  const unreadable = (error: unknown) =>
    Promise.reject(usageError(`Could not read --secret-file ${secretFile}: ${messageOf(error)}`))
  // Holds at most one secret, since giving both options was refused above.
  const given = [
    ...checked(
      '--secret-file',
      secretFile === undefined ? undefined : await readFile(secretFile, 'utf8').catch(unreadable),
    ),
    ...checked('--secret', secret),
  ]
  // The environment is asked only when neither option was given. A blank variable counts as unset.
  if (given.length === 0) given.push(...checked('VARLO_WEBHOOK_SECRET', env.VARLO_WEBHOOK_SECRET?.trim() || undefined))
  const primary = given[0] ?? generateWhsecSecret()
  // The current secret stands first, followed by the old ones in the order they were typed.
  const secrets = [primary, ...oldSecret.flatMap((old) => checked('--old-secret', old))]
  return { secrets, generatedSecret: given[0] ? undefined : primary }
}

/**
 * Returns a list of none or one, so that callers can spread it. Trimming also removes the line
 * break at the end of a secret file.
 */
function checked(source: string, secret: string | undefined): string[] {
  if (secret === undefined) return []
  if (decodeWhsecSecret(secret.trim())) return [secret.trim()]
  throw usageError(`${source} must be a valid Standard Webhooks secret (${SECRET_FORM}).`)
}

/** A failure is answered with 503, so that the sender tries again. */
async function handleEvent(
  { env, json, out, err, print }: CommandContext,
  { exec, event, subscriptionId }: { exec?: string; event: RemoteEvent; subscriptionId?: string },
  stop: AbortSignal,
): Promise<void> {
  const line = { type: 'event', event, subscriptionId }
  const heading = `[${event.name}] ${event.eventId}`
  // Without a command, printing is all the handling there is, and a failed print fails the
  // delivery.
  if (!exec) return print(line, printable(`${heading}${about(subscriptionId)}: ${JSON.stringify(event.data)}`))
  const variables = { ...idVariables(event), VARLO_SUBSCRIPTION_ID: subscriptionId }
  const result = await runWakeExec(exec, event, env, { variables, maxJsonBytes: MAX_REMOTE_JSON_BYTES, stop })
  const { exitCode, durationMs } = result
  if (result.cancelled) throw new Error('--exec aborted by shutdown signal')
  // Any non-zero exit fails the delivery here, with no option needed. The event itself is printed
  // only after a successful run, so a failed try leaves just the command's `stderr`.
  if (exitCode !== 0) {
    await err(result.stderr)
    throw new Error(`--exec exited with status ${exitCode}`)
  }
  await print({ ...line, exec: { exitCode, durationMs } }, printable(`${heading} (exec ok in ${durationMs}ms)`))
  // Left out in JSON mode, where the command's free text would break up the JSON lines.
  if (!json()) await out(result.stdout)
}

/** Neither ends the receiver. */
function noticesOf({ json, out, err }: CommandContext): Pick<WebhookHook, 'onGap' | 'onTerminated'> {
  // JSON notices go to `out` beside the events, plain ones to `err`, which keeps them apart from
  // the event text.
  const tell = (line: object, words: string) => (json() ? out(jsonLine(line)) : err(`${printable(words)}\n`))
  return {
    onGap: (cursor, subscriptionId) =>
      tell(
        { type: 'gap', cursor, subscriptionId },
        `[gap] events skipped${about(subscriptionId)}; catch-up cursor: ${cursor ?? 'none'}`,
      ),
    onTerminated: (error, subscriptionId) =>
      tell(
        { type: 'terminated', error, subscriptionId },
        `[terminated]${about(subscriptionId)} ${error?.message || 'Subscription ended'}`,
      ),
  }
}

function about(subscriptionId: string | undefined): string {
  // Starts with a space so that it can be appended directly: `abc` gives ` (abc)`, and a missing
  // id leaves no gap in the text.
  return subscriptionId ? ` (${subscriptionId})` : ''
}
