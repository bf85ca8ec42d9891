/** A typed pair code in its own shape, whatever its case and separators; empty when nothing usable was typed. */
export function readCode(typed: string): string {
  return (typed.toUpperCase().match(/[A-Z0-9]+/g) ?? []).join('-')
}
