interface Frame {
  filename?: string
}

interface WithExceptions {
  exception?: { values?: { type?: string; value?: string; stacktrace?: { frames?: Frame[] } }[] }
}

/**
 * A stack begins with its error's message, whose lines can pass for frames, and frames are not redacted.
 * Changes the event in place.
 */
export function withoutMessageFrames<Event extends WithExceptions>(
  event: Event,
  parseStack: (stack: string) => Frame[],
): Event {
  for (const { type, value, stacktrace } of event.exception?.values ?? []) {
    if (!stacktrace?.frames) continue
    const quoted = parseStack(`${type}: ${value}`).map(({ filename }) => filename)
    stacktrace.frames = stacktrace.frames.filter(({ filename }) => !quoted.includes(filename))
  }
  return event
}
