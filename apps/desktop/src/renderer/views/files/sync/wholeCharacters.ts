/** The room refuses a text that ends in half a character. */
export function firstUnits(text: string, count: number): string {
  return wholeCharacters(text.slice(0, count))
}

export function lastUnits(text: string, count: number): string {
  return wholeCharacters(text.slice(-count))
}

function wholeCharacters(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '')
}
