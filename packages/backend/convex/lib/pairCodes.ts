const CODE = /\b[A-Z]+-\d{4}-[A-Z]+-\d{4}\b/

/**
 * A typed pair code in its own shape, whatever its case and separators, and whatever was copied along with it, such as
 * `varlo pair`; empty when nothing usable was typed.
 */
export function readCode(typed: string): string {
  const words = (typed.toUpperCase().match(/[A-Z0-9]+/g) ?? []).join('-')
  return CODE.exec(words)?.[0] ?? words
}
