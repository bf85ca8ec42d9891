import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { EventsProtocolError, MCP_EVENTS_EXTENSION, METHOD_NOT_FOUND } from '@varlo/protocol/mcp/events'
import { discovery, NOT_CACHED, SERVER_INFO } from '@varlo/protocol/mcp/revisions'
import { isCliSignInToken, type ZozuClient } from '../client/zozuClient'
import { LOCAL_EVENT_METHODS } from './eventMethods'
import { CHANNEL_INSTRUCTIONS, INSTRUCTIONS, NARROWED_INSTRUCTIONS, PERSON_INSTRUCTIONS } from './instructions'
import { isNarrowed, ZozuTools } from './tools'

export interface ServerOptions {
  /** The text of `VARLO_MCP_TOOLS`. */
  tools?: string
  channel?: boolean
  /** The client has introduced itself, in whichever revision, and may be sent notifications. */
  onReady?(): void
}

/** The SDK speaks the revisions that open with `initialize`; `server/discover` and the event methods go on top. */
export function createZozuMcpServer(
  client: ZozuClient,
  { tools: filter, channel, onReady }: ServerOptions = {},
): Server {
  const orientation = isCliSignInToken(client.key) ? PERSON_INSTRUCTIONS : INSTRUCTIONS
  const parts = [orientation, isNarrowed(filter) && NARROWED_INSTRUCTIONS, channel && CHANNEL_INSTRUCTIONS]
  const instructions = parts.filter(Boolean).join('\n\n')
  const capabilities = {
    tools: {},
    extensions: { [MCP_EVENTS_EXTENSION]: {} },
    ...(channel && { experimental: { 'claude/channel': {} } }),
  }
  const server = new Server(SERVER_INFO, { capabilities, instructions })
  const tools = new ZozuTools(client, filter)

  server.oninitialized = onReady
  server.setRequestHandler(ListToolsRequestSchema, async () => ({ ...NOT_CACHED, tools: await tools.list() }))
  server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) =>
    tools.call(params.name, params.arguments ?? {}, signal),
  )
  server.fallbackRequestHandler = async ({ method, params = {} }, { requestId, signal, sendNotification }) => {
    if (method === 'server/discover') {
      onReady?.()
      return { ...discovery(capabilities), instructions }
    }
    const answer = LOCAL_EVENT_METHODS.get(method)
    if (!answer) throw new EventsProtocolError(METHOD_NOT_FOUND, 'Method not found')
    return answer(client, params, { requestId, signal, notify: sendNotification })
  }
  return server
}
