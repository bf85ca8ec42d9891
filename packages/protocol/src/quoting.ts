// PowerShell also reads the four curly ones as quotes.
const POWERSHELL_SINGLE_QUOTES = /['\u2018\u2019\u201a\u201b]/g

/** For sh, bash, zsh and fish. */
export function shQuote(value: string): string {
  return `'${value.replaceAll("'", "'\\''")}'`
}

/** For commands that people read: a word that no shell would change stays bare. */
export function shQuoteIfNeeded(word: string): string {
  return /^[\w@%+=:,./-]+$/.test(word) ? word : shQuote(word)
}

export function psQuote(value: string): string {
  return `'${value.replace(POWERSHELL_SINGLE_QUOTES, '$&$&')}'`
}
