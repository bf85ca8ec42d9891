import { onOneLine } from '@varlo/protocol/hiddenCharacters'

/** For mails, where programs make a link of whatever looks like an address: a space after each dot prevents it. */
export function withoutLinks(name: string): string {
  return onOneLine(name).replace(/([.:。．｡：])(?=\S)/gu, '$1 ')
}

/** Whether a reader would take the two for one name. */
export function isSameName(one: string, other: string): boolean {
  return asRead(one) === asRead(other)
}

/** "@everyone" calls the team, so nobody can be called so. */
export function meansEveryone(name: string): boolean {
  return isSameName(name, 'everyone')
}

function asRead(name: string): string {
  return onOneLine(name).normalize('NFKC').replace(/\s+/g, ' ').toLowerCase()
}
