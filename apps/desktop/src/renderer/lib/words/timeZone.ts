const KNOWN_MS = 1000

let zone = ''
let askedAt = -Infinity

/** Where the computer is: it may travel while the window stays open. Asking costs as much as making a date format. */
export function timeZone(): string {
  const now = performance.now()
  if (now - askedAt < KNOWN_MS) return zone
  askedAt = now
  zone = new Intl.DateTimeFormat().resolvedOptions().timeZone
  return zone
}
