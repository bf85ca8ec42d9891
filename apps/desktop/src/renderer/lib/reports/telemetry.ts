// The places where the window would report errors. No build carries an address to report to, so nothing is sent.

/** An error that a boundary caught: it never reaches the page's own error handlers. */
export function reportCaught(_error: unknown): void {}

/** Whose reports the following ones are. */
export function setTelemetryMember(_memberId: string | null): void {}
