/** Nothing for text that isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export function jsonLine(value: unknown): string {
  return `${JSON.stringify(value)}\n`
}
