export const REMOVED = "You're no longer in this call."

/** Browsers leave out the full stop in their own sentences. */
export function callErrorText(message: string): string {
  return /[.!?]$/.test(message) ? message : `${message}.`
}
