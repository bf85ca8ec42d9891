const REASONS: Record<string, string> = {
  run_stopped: 'The turn was stopped first.',
  not_driver: 'Someone else was in control by then.',
  sharing_stopped: 'Its machine stopped sharing first.',
  t3_unavailable: "T3 Code didn't answer on its machine.",
}

/** A bridge gives a code or a sentence. */
export function unsentReason(error: string | undefined): string | undefined {
  return error && Object.hasOwn(REASONS, error) ? REASONS[error] : error
}
