const MAX_LENGTH = 40
const MAX_EMOJI = 6
const PICTURE = /[\p{Extended_Pictographic}\p{Regional_Indicator}]/u
const SEGMENTER = new Intl.Segmenter()

/** Whether a Markdown body is a few emoji and nothing else. */
export function emojiOnly(body: string): boolean {
  const trimmed = body.trim()
  if (trimmed.length > MAX_LENGTH || !PICTURE.test(trimmed)) return false
  const clusters = graphemes(trimmed.replace(/\s/g, ''))
  return clusters.length <= MAX_EMOJI && clusters.every((one) => PICTURE.test(one) && !/[\p{L}\p{N}]/u.test(one))
}

/** The trimmed text, when it is one emoji that the room takes as a reaction. */
export function oneEmoji(text: string): string | undefined {
  const trimmed = text.trim()
  const isEmoji = PICTURE.test(trimmed) || trimmed.includes('\u20E3')
  return isEmoji && graphemes(trimmed).length === 1 ? trimmed : undefined
}

function graphemes(text: string): string[] {
  return Array.from(SEGMENTER.segment(text), ({ segment }) => segment)
}
