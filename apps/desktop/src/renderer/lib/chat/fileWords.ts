const KB = 1024
const MB = 1024 * KB
const MAX_EXTENSION = 8

export function fileSize(bytes: number): string {
  if (bytes >= MB) return `${(bytes / MB).toFixed(bytes < 10 * MB ? 1 : 0)} MB`
  return bytes >= KB ? `${Math.round(bytes / KB)} KB` : `${bytes} B`
}

/** Cuts from the middle: files of one series differ at their end. */
export function shortName(name: string, max = 36): string {
  if (name.length <= max) return name
  const dot = name.lastIndexOf('.')
  const stemEnd = dot > 0 && name.length - dot <= MAX_EXTENSION ? dot : name.length
  const kept = max - 1 - (name.length - stemEnd)
  const head = Math.ceil(kept * 0.6)
  return `${name.slice(0, head)}…${name.slice(stemEnd - (kept - head))}`
}
