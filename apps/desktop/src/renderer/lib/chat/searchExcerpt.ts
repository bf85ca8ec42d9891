import { htmlWords } from '@varlo/backend/lib/htmlWords'
import type { NameOf } from '@varlo/backend/lib/mentions'
import { mentionTokens } from '@varlo/backend/lib/mentionTokens'
import { plainWords } from '@varlo/backend/lib/plainWords'

/** A piece that holds only "…" marks a cut. */
export interface ExcerptPart {
  text: string
  hit?: true
  mention?: 'me' | 'other'
}

type Stretch = { start: number; end: number }
type Mention = Stretch & { who: 'me' | 'other' }

export function searchExcerpt(
  body: string,
  query: string,
  nameOf: NameOf,
  me: string,
  { before = 60, length = 200, isHtml = false } = {},
): ExcerptPart[] {
  const { text, mentions } = isHtml ? { text: htmlWords(body), mentions: [] } : withNames(plainWords(body), nameOf, me)
  const hits = findHits(text, query)
  const around = stretchAround(text, hits[0], before, length)
  const start = mentions.find((mention) => liesInside(around.start, mention))?.start ?? around.start
  const end = mentions.find((mention) => liesInside(around.end, mention))?.end ?? around.end
  const parts = cutAtMarks(text, { start, end }, hits, mentions)
  return [...(start > 0 ? [{ text: '…' }] : []), ...parts, ...(end < text.length ? [{ text: '…' }] : [])]
}

function withNames(words: string, nameOf: NameOf, me: string): { text: string; mentions: Mention[] } {
  const mentions: Mention[] = []
  let text = ''
  let copiedTo = 0
  for (const token of mentionTokens(words)) {
    const name = !token.run && nameOf(token.id)
    if (!name) continue
    text += words.slice(copiedTo, token.start)
    mentions.push({ start: text.length, end: text.length + name.length + 1, who: token.id === me ? 'me' : 'other' })
    text += `@${name}`
    copiedTo = token.start + token.text.length
  }
  return { text: text + words.slice(copiedTo), mentions }
}

function findHits(text: string, query: string): Stretch[] {
  const words = query.match(/\S+/g)?.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
  if (!words) return []
  const matches = text.matchAll(new RegExp(`(?<![\\p{L}\\p{N}])(?:${words.join('|')})`, 'giu'))
  return Array.from(matches, ({ 0: word, index }) => ({ start: index, end: index + word.length }))
}

function stretchAround(text: string, hit: Stretch | undefined, before: number, length: number): Stretch {
  let start = 0
  if (hit && hit.start > before) {
    const space = text.indexOf(' ', hit.start - before)
    start = space !== -1 && space < hit.start ? space + 1 : hit.start - before
  }
  if (start + length >= text.length) return { start, end: text.length }
  const space = text.lastIndexOf(' ', start + length)
  return { start, end: space > Math.max(start, hit?.end ?? 0) ? space : start + length }
}

function cutAtMarks(text: string, shown: Stretch, hits: Stretch[], mentions: Mention[]): ExcerptPart[] {
  const inner = [...hits, ...mentions].flatMap(({ start, end }) => [start, end]).filter((at) => liesInside(at, shown))
  const cuts = [...new Set([shown.start, ...inner, shown.end])].sort((one, other) => one - other)
  return cuts.slice(0, -1).map((start, index) => {
    const covers = (mark: Stretch) => mark.start <= start && start < mark.end
    const mention = mentions.find(covers)?.who
    return {
      text: text.slice(start, cuts[index + 1]),
      ...(hits.some(covers) && { hit: true }),
      ...(mention && { mention }),
    }
  })
}

function liesInside(at: number, { start, end }: Stretch): boolean {
  return start < at && at < end
}
