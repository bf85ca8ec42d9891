const MAX_PREVIEWS = 3

const CODE = /```[\s\S]*?(?:```|$)|`[^`\n]*`/g
// Brackets belong to an address only in pairs: a lone one closes the Markdown link or the aside around it.
const LINK = /https?:\/\/(?:[^\s<>"`()[\]]|\([^\s<>"`()]{0,200}\)){1,2000}/gi

/** The first few web addresses of a Markdown body, leaving out those that are shown as code. */
export function linksIn(markdown: string): string[] {
  const links = new Set<string>()
  for (const [found] of markdown.replace(CODE, ' ').matchAll(LINK)) {
    links.add(found.replace(/[.,:;!?'*_~]{1,10}$/, ''))
    if (links.size === MAX_PREVIEWS) break
  }
  return [...links]
}
