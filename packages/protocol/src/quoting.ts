/** For sh, bash, zsh and fish. */
export function shQuote(value: string): string {
  return `'${value.replaceAll("'", "'\\''")}'`
}

/** For commands that people read: a word that no shell would change stays bare. */
export function shQuoteIfNeeded(word: string): string {
  return /^[\w@%+=:,./-]+$/.test(word) ? word : shQuote(word)
}

/** PowerShell also reads the four curly single quotes as quotes. */
export function psQuote(value: string): string {
  return `'${value.replace(/['\u2018\u2019\u201a\u201b]/g, '$&$&')}'`
}
