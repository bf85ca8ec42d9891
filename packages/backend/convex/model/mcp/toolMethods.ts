import { isRecord } from '@varlo/protocol/isRecord'
import { invalidParams } from '@varlo/protocol/mcp/events'
import { NOT_CACHED } from '@varlo/protocol/mcp/revisions'
import { agentTool, noSuchTool, type ToolResult, toolFailure, toolName, toolResult } from '@varlo/protocol/mcp/tools'
import { refusalReason } from '@varlo/protocol/refusals'
import { catalogue, type Registry } from '../functions/catalogue'
import { callAs, noteOn } from '../http/callRoutes'
import type { McpCall } from './caller'

export function listTools(registry: Registry, scopes: string[] | undefined) {
  const allowed = catalogue(registry).filter(({ name, realm, scope }) => {
    const isForAgents = realm === 'team' && registry.get(name)?.only !== 'people'
    return isForAgents && scopes !== undefined && (scope === 'none' || scopes.includes(scope))
  })
  return { ...NOT_CACHED, tools: allowed.map((fn) => agentTool(fn)) }
}

/** A tool that the scopes don't allow is refused by its function, in words that say who can change that. */
export async function callTool(registry: Registry, { ctx, key, params }: McpCall): Promise<ToolResult> {
  const { name, arguments: args = {} } = params
  if (typeof name !== 'string' || !isRecord(args))
    throw invalidParams('Send name as a text and arguments as an object.')
  const [fn] =
    [...registry].find(([fn, { realm, unlisted }]) => toolName(fn) === name && realm === 'team' && !unlisted) ?? []
  if (!fn) return noSuchTool(name)
  try {
    const result = await callAs(ctx, registry, key, fn, args)
    return toolResult(result, await noteOn(ctx, fn, args, result))
  } catch (error) {
    const reason = refusalReason(error)
    if (!reason) throw error
    return toolFailure(`${reason.code}: ${reason.message}`)
  }
}
