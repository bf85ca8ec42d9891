import { timeZone } from './timeZone'

/**
 * Made only at its first use: making a format costs far more than using it, and a start needs none. Each keeps to the
 * time zone that it was made in, so in another there is a new one.
 */
export function dateFormat(options: Intl.DateTimeFormatOptions): () => Intl.DateTimeFormat {
  let format: Intl.DateTimeFormat | undefined
  let madeIn: string | undefined
  return () => {
    const zone = timeZone()
    if (!format || zone !== madeIn) format = new Intl.DateTimeFormat(undefined, options)
    madeIn = zone
    return format
  }
}
