const LONE_SURROGATES = /\p{Surrogate}/gu

/** The room refuses half a character, which cutting a text can leave behind. */
export function wellFormed(text: string): string {
  return text.replace(LONE_SURROGATES, '\ufffd')
}
