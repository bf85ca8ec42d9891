import { withoutInvisible } from '@varlo/protocol/hiddenCharacters'

/** Line breaks would let a name pass for text of the room's own. */
export function onOneLine(name: string): string {
  return withoutInvisible(name)
    .replace(/[\p{Cc}\u2028\u2029]+/gu, ' ')
    .trim()
}

/** For mails, where programs make a link of whatever looks like an address: a space after each dot prevents it. */
export function withoutLinks(name: string): string {
  return onOneLine(name).replace(/([.:。．｡：])(?=\S)/gu, '$1 ')
}
