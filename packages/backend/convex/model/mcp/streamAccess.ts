import { type Infer, v } from 'convex/values'
import type { QueryCtx } from '../../_generated/server'
import { requireChannel } from '../channels/access'
import type { Stream } from '../connectors/reading'
import { vEventName } from '../connectors/tables'
import { type AgentCredential, type Bearer, keyCredential } from '../functions/credentials'
import { chooseMember, requireScope } from '../functions/realms'
import { refuse } from '../functions/refuse'

/** Its ids are still any text. */
export const vAskedStream = v.object({
  name: vEventName,
  teamId: v.optional(v.string()),
  channelId: v.optional(v.string()),
  runIds: v.optional(v.array(v.string())),
})

export type AskedStream = Infer<typeof vAskedStream>

export async function requireAgentBearer(ctx: QueryCtx, key: Bearer): Promise<AgentCredential> {
  const credential = await keyCredential(ctx, key, 'unauthenticated')
  return credential.kind === 'agentKey' ? credential : refuse('unauthenticated', 'Send an agent key.')
}

export async function admitToStream(ctx: QueryCtx, key: Bearer, asked: AskedStream) {
  const credential = await requireAgentBearer(ctx, key)
  const agent = await chooseMember(ctx, credential, asked.teamId)
  await requireScope(ctx, credential, 'zozu.read')
  const stream = streamOf(ctx, asked)
  if (stream.args.channelId) await requireChannel(ctx, agent, stream.args.channelId)
  return { credential, stream }
}

export function streamOf(ctx: QueryCtx, { name, channelId, runIds }: AskedStream): Stream {
  const idOf = <Table extends 'channels' | 'runs'>(table: Table, text: string, complaint: string) =>
    ctx.db.normalizeId(table, text) ?? refuse('invalid', complaint)
  const args = {
    channelId: channelId === undefined ? undefined : idOf('channels', channelId, 'Pass channelId as a channel id.'),
    runIds: runIds?.length ? runIds.map((runId) => idOf('runs', runId, 'Pass runIds as run ids.')) : undefined,
  }
  return { name, args }
}
