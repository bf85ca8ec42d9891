import { decodeEntities } from './entities'

/** What a reader sees of a page, on one line. For search and previews only: this makes nothing safe to show as HTML. */
export function htmlWords(html: string): string {
  const text = html
    .replace(/<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)|<!--[\s\S]*?(?:-->|$)/gi, ' ')
    .replace(/<[/!a-z][^<>]*>/gi, ' ')
  return decodeEntities(text).replace(/\s+/g, ' ').trim()
}
