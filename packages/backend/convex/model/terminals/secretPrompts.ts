const SECRET = '(?<![a-z])(?:password|passphrase|pin|token)(?![a-z])'

// What follows the colon doesn't matter: a program may echo the secret, or a star for each key.
const ASKS_FOR_SECRET = new RegExp(`${SECRET}.*[:?>›]|\\b(?:enter|paste)\\b.*${SECRET}`, 'i')

/** `output` is plain text. A line that the prompt itself ended with a line break still asks. */
export function asksForSecret(output: string): boolean {
  const text = output.trimEnd()
  return ASKS_FOR_SECRET.test(text.slice(text.lastIndexOf('\n') + 1))
}

export function masked(typed: string): string {
  return typed.replace(/[^\r\n]/gu, '•')
}
