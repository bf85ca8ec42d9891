/** The word after the first `name`. Options may stand anywhere. */
export function flag(words: string[], name: string): string | undefined {
  return words.includes(name) ? words[words.indexOf(name) + 1] : undefined
}

/** Takes the first `name` and the word after it out of the words. The value is empty when that word is missing. */
export function takeOption(words: string[], name: string): string | undefined {
  return words.includes(name) ? (words.splice(words.indexOf(name), 2)[1] ?? '') : undefined
}

/** What follows `--` is a command to run, whose options are never ours. */
export function atSeparator(words: string[]): { own: string[]; command: string[] } {
  const separator = words.includes('--') ? words.indexOf('--') : words.length
  return { own: words.slice(0, separator), command: words.slice(separator + 1) }
}
