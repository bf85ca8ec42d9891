import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { htmlWords } from '../../lib/htmlWords'
import { decodeMentions } from '../../lib/mentions'
import { namedIn } from '../../lib/mentionTokens'
import { plainWords } from '../../lib/plainWords'

export const MAX_LINE_LENGTH = 300
const LINE_SOURCE_LENGTH = 4_000

type Written = Pick<Doc<'messages'>, 'teamId' | 'body' | 'format' | 'addressedRuns'>

/** The body with "@Name" for each token, for readers who have no list of names. */
export async function bodyWithNames(ctx: QueryCtx, message: Written): Promise<string> {
  if (message.format === 'html') return message.body
  const members = await membersNamedIn(ctx, message)
  const names = new Map<string, string>([
    ...members.map(({ _id, name }) => [_id, name] as const),
    ...message.addressedRuns.map(({ runId, label }) => [runId, label] as const),
  ])
  return decodeMentions(message.body, (id) => names.get(id))
}

/** A token with the id of another team's member names nobody. */
export async function membersNamedIn(ctx: QueryCtx, { teamId, body, format }: Written): Promise<Doc<'members'>[]> {
  const ids = namedIn(body, format).memberIds.flatMap(
    (id): Id<'members'> | [] => ctx.db.normalizeId('members', id) ?? [],
  )
  const members = await Promise.all(ids.map((id) => ctx.db.get(id)))
  return members.filter((member): member is Doc<'members'> => member?.teamId === teamId)
}

/** The start of a body as one line of plain text. Tokens that it holds stay whole. */
export function firstWords({ body, format }: Pick<Written, 'body' | 'format'>): string {
  const words = format === 'html' ? htmlWords(body) : plainWords(cutWhole(body, LINE_SOURCE_LENGTH))
  return shortened(words, MAX_LINE_LENGTH).replace(/<@[a-z0-9:]*…$/, '…')
}

export function shortened(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  return `${cutWhole(text, maxLength - 1)}…`
}
