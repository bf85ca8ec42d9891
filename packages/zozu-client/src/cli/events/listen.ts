import { jsonLine } from '@varlo/protocol/json'
import type { EventOccurrence } from '@varlo/protocol/mcp/events'
import type { ZozuClient } from '../../client/zozuClient'
import { CliError } from '../../errors'
import { formatEventLine } from '../../events/eventLine'
import { type StreamChoices, selectStreams, stateFileOption } from '../../events/selection'
import { argumentsOf, isWanted } from '../../events/streamSpec'
import { runWakeExec } from '../../events/wakeCommand'
import type { Env } from '../../home'
import { openMcpEventStream, openMcpEventStreams } from '../../mcp/subscriber/eventStreams'
import { mcpProgram } from '../../self'
import type { CommandContext } from '../context'
import { eventLimitOption } from '../options'
import { type EventSource, handleEvents } from './handling'

const NEEDS_CREDENTIAL = 'varlo listen --via-mcp needs VARLO_URL and VARLO_AGENT_KEY, or `varlo login`.'

interface ListenOptions extends StreamChoices {
  exec: string
  viaMcp?: boolean
  failOnExecError?: boolean
  once?: boolean
  maxEvents?: string
}

export async function listen(context: CommandContext, options: ListenOptions): Promise<void> {
  const { env, json, out, err, print } = context
  const { exec, viaMcp } = options
  const maxEvents = eventLimitOption(options)
  const selected = selectStreams(options)
  const client = await (viaMcp ? context.makeClient('auth', NEEDS_CREDENTIAL) : context.makeClient())
  const now = () => new Date().toISOString()

  async function announce(stream: string, cursor: string | null): Promise<void> {
    const name = selected.length > 1 ? stream : undefined
    if (json()) await out(jsonLine({ type: 'active', via: viaMcp ? 'mcp' : 'watch', name, at: now(), cursor }))
  }

  async function handle(event: EventOccurrence, stop: AbortSignal): Promise<boolean> {
    await print({ type: 'event', at: now(), event }, formatEventLine(event))
    const result = await runWakeExec(exec, event, env)
    if (json()) await out(jsonLine({ type: 'handled', at: now(), event, ...result }))
    else await Promise.all([result.stdout && out(result.stdout), result.stderr && err(result.stderr)])
    if (result.exitCode === 0) return true
    if (options.failOnExecError) throw new CliError('exec_failed', `--exec exited with code ${result.exitCode}`)
    // The interrupt that stops us has probably cut the command short.
    return !stop.aborted
  }

  const source = viaMcp ? throughMcpServer(client, env) : undefined
  const stateFile = stateFileOption(options.stateFile)
  await handleEvents(context, client, selected, { stateFile, source, maxEvents, announce, handle })
}

/** The server knows nothing of filters, anchors or seen events: those are applied here. */
function throughMcpServer({ url, key }: ZozuClient, ownEnv: Env): EventSource {
  return (specs, listeners, signal) => {
    const [command, ...args] = mcpProgram(ownEnv)
    const streams = specs.map((spec) => ({ name: spec.name, arguments: argumentsOf(spec), cursor: spec.after }))
    const options = {
      command,
      args,
      // A channel of its own would take the messages of the session that started this command.
      env: { ...ownEnv, VARLO_URL: url, VARLO_AGENT_KEY: key, VARLO_MCP_CHANNEL: undefined },
      signal,
      onError: listeners.onTrouble,
      onActive: ({ name, cursor }: { name: string; cursor: string | null }) => void listeners.onActive(name, cursor),
      async onEvent(event: EventOccurrence) {
        if (specs.some((spec) => spec.name === event.name && isWanted(spec, event))) await listeners.onEvent(event)
      },
    }
    const [only] = streams.length === 1 ? streams : []
    return only ? openMcpEventStream({ ...options, ...only }) : openMcpEventStreams({ ...options, streams })
  }
}
