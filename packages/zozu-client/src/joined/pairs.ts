import { withText } from '@varlo/protocol'
import { type Infer, v } from 'convex/values'
import type { ZozuClient } from '../client/zozuClient'
import { usageError } from '../errors'

const vPair = v.object({
  pairId: v.string(),
  people: v.array(v.object({ name: v.string(), you: v.optional(v.boolean()) })),
  endedAt: v.optional(v.number()),
})

/** A Pair as one of its runs sees it. */
export const vJoinedPair = vPair.extend({
  label: v.string(),
  place: v.optional(v.string()),
  runs: v.array(v.object({ label: v.string(), you: v.optional(v.boolean()) })),
  agents: v.array(v.object({ name: v.string() })),
})

export const vPairCode = v.object({ code: v.string(), pairId: v.string() })

type Pair = Infer<typeof vPair>

/** Without an id, the person's only live Pair. */
export async function endPair(person: ZozuClient, pairId?: string): Promise<Pair> {
  const pair = pairId ? await person.ask('pairs.get', { pairId }, vPair) : await onlyLivePair(person)
  await person.call('pairs.end', { pairId: pair.pairId })
  return pair
}

export function pairCodeText({ code, pairId }: Infer<typeof vPairCode>): string {
  return (
    `Pair code ${code}. It works once, for 10 minutes: pass it to the person whose run should join this session's ` +
    `Pair, and they run varlo pair ${code} in it (an agent joins with pairs.join). Pair ${pairId}.`
  )
}

export function inPairText(pair: Infer<typeof vJoinedPair>): string {
  const others = [
    ...pair.runs.filter(({ you }) => !you).map(({ label }) => label),
    ...pair.agents.map(({ name }) => `${name} (an agent)`),
  ]
  return (
    `This session is in ${pair.place ?? pairName(pair, 'a')} now, as ${pair.label}. ` +
    `In it: ${others.join(', ') || 'no other run yet'}. Pair ${pair.pairId}.\n` +
    'Every message there reaches this session as its other messages do, and says how to answer it. Its people read ' +
    'and write it in Varlo Roda too, and any of them ends it with varlo pair --end. Post to everyone in it with:\n' +
    withText('varlo say --in pair')
  )
}

export function pairName({ people }: Pair, article = 'the'): string {
  const names = people.filter(({ you }) => !you).map(({ name }) => name)
  const last = names.pop()
  if (last === undefined) return `${article} Pair`
  return `${article} Pair with ${names.length > 0 ? `${names.join(', ')} and ` : ''}${last}`
}

async function onlyLivePair(person: ZozuClient): Promise<Pair> {
  const live = (await person.ask('pairs.list', {}, v.array(vPair))).filter(({ endedAt }) => endedAt === undefined)
  if (!live[0]) throw usageError("You're in no live Pair.")
  if (live.length === 1) return live[0]
  const choices = live.map((pair) => `${pair.pairId} (${pairName(pair)})`).join('; ')
  throw usageError(`You're in ${live.length} live Pairs: pass one, varlo pair --end <pairId>. ${choices}.`)
}
