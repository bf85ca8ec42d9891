const OS_LABEL = new Map([
  ['linux', 'Linux'],
  ['macos', 'macOS'],
  ['windows', 'Windows'],
])

/** The name of a Space's system, where it is one that we know. */
export function osLabel(os = ''): string | undefined {
  return OS_LABEL.get(os)
}
