// The rules of Windows' PATH texts.

export function expandWindows(text: string, env: NodeJS.ProcessEnv): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]))
  return text.replace(/%([^%;]+)%/g, (whole, name: string) => values.get(name.toLowerCase()) ?? whole)
}

/** As PowerShell searches them. An empty name stands for the current folder. */
export function windowsFolders(value: string | null, kind: string | null, env: NodeJS.ProcessEnv): string[] {
  const text = kind === 'ExpandString' ? expandWindows(value ?? '', env) : (value ?? '')
  return text.split(';').filter(Boolean).map(unquoted)
}

export function isFullyQualifiedWindows(folder: string): boolean {
  return /^([A-Za-z]:[/\\]|[/\\]{2}[^/\\]+[/\\][^/\\]+)/.test(folder)
}

/** Equal for two spellings of one folder. */
export function windowsKey(folder: string): string {
  return unquoted(folder)
    .replaceAll('/', '\\')
    .replace(/\\{2,}/g, (_run, at: number) => (at === 0 ? '\\\\' : '\\'))
    .replace(/\\+$/, '')
    .toLowerCase()
}

export function isAppLauncherDir(entry: string): boolean {
  return /(^|\\)varlo roda\\resources\\bin$/.test(windowsKey(entry))
}

export function launcherDirEntries(userPath: string | null): string[] {
  return entriesOf(userPath).filter((entry) => !entry.includes('%') && isAppLauncherDir(entry))
}

/** An entry with a `%` always stays: it may stand for other folders too. */
export function withLauncherFirst(userPath: string | null, launchers: string, deadKeys: ReadonlySet<string>): string {
  const goes = (entry: string) =>
    windowsKey(entry) === windowsKey(launchers) || (isAppLauncherDir(entry) && deadKeys.has(windowsKey(entry)))
  return [launchers, ...entriesOf(userPath).filter((entry) => entry.includes('%') || !goes(entry))].join(';')
}

export function unquoted(entry: string): string {
  return entry.trim().replace(/^"(.*)"$/, '$1')
}

function entriesOf(path: string | null): string[] {
  return (path ?? '').split(';').filter((entry) => entry.trim() !== '')
}
