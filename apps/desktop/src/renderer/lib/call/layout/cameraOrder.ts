/** Those whom the viewer has placed come first; newcomers follow as they came. */
export function ordered(shown: string[], saved: string[]): string[] {
  const rank = (id: string) => (saved.includes(id) ? saved.indexOf(id) : saved.length + shown.indexOf(id))
  return shown.toSorted((one, other) => rank(one) - rank(other))
}

/** The order to save. Those who have left stay behind the rest, and find their order again when they come back. */
export function moveTo(shown: string[], saved: string[], id: string, index: number): string[] {
  const others = ordered(shown, saved).filter((other) => other !== id)
  return [...others.toSpliced(Math.max(0, index), 0, id), ...saved.filter((other) => !shown.includes(other))]
}
