import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { api } from '@varlo/backend/api'
import type { Scope } from '@varlo/backend/lib/scopes'
import { v } from 'convex/values'
import { onTestFinished } from 'vitest'
import { ZozuClient } from '../client/zozuClient'
import { mcpProgram } from '../self'
import { newComputer, openTidewater } from './commandLine'

/** Tidewater with Ana's agent Scout, on a computer that has its key and never starts the room by itself. */
export async function agentInRoom(scopes: Scope[] = ['zozu.read', 'messages.post']) {
  const room = await openTidewater()
  const { host, ana, ben, channelId } = room
  const agentId = await ana.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const { keyId, secret } = await ana.mutation(api.agents.createKey, { agentId, name: 'Laptop', scopes })
  const env = { ...newComputer(), VARLO_URL: host.siteUrl, VARLO_AGENT_KEY: secret, VARLO_MCP_TOKEN: secret }
  const client = new ZozuClient({ url: host.siteUrl, key: secret })
  onTestFinished(() => client.close())
  const { memberId } = await client.ask('members.me', {}, v.object({ memberId: v.string() }))
  return {
    ...room,
    env,
    client,
    agentId,
    memberId,
    file: (name: string) => join(env.HOME, name),
    mention: (words: string, choices?: object) =>
      ben.mutation(api.messages.post, { channelId, body: `<@${memberId}> ${words}`, ...choices }),
    revokeKey: () => ana.mutation(api.agents.revokeKey, { keyId }),
  }
}

/** The SDK's own client on a `varlo-mcp` of its own. Both end with the test. */
export async function connectMcp(env: Record<string, string>): Promise<Client> {
  const [command = '', ...args] = mcpProgram({})
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StdioClientTransport({ command, args, env }))
  onTestFinished(() => client.close())
  return client
}
