export const REMOVED = "You're no longer in this call."

export function callErrorText(message: string): string {
  if (/aren't set up on this deployment/i.test(message)) {
    return "Calls aren't set up for this team. Ask a team admin to enable them."
  }
  return /[.!?]$/.test(message) ? message : `${message}.`
}
