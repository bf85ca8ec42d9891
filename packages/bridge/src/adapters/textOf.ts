/** A field of a tool's record, when it is a text that says something. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined
}
