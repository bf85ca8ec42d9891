/** Made once, and only at its first use: making a format costs far more than using it, and a start needs none. */
export function dateFormat(options: Intl.DateTimeFormatOptions): () => Intl.DateTimeFormat {
  let format: Intl.DateTimeFormat | undefined
  return () => {
    format ??= new Intl.DateTimeFormat(undefined, options)
    return format
  }
}
