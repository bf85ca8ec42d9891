// The texts of Linux's desktop entries: the one that opens the app at login, and the person's own in the menu.
import { basename, dirname, join } from 'node:path'
import { entryQuote } from '../shell/desktopEntry'

const APP_IMAGE_NAME = /^Varlo-Roda-(\d+\.\d+\.\d+)-linux-([\w-]+)\.AppImage$/
const VERSION_KEY = 'X-AppImage-Version='

/** Nothing for a value that an entry can't hold. */
export function execArgument(value: string): string | undefined {
  if (!value || /[\r\n]/.test(value)) return undefined
  return /^[\w/.+,:=@-]+$/.test(value) ? value : entryQuote(value)
}

export function autostartEntry(command: string[]): string | undefined {
  const words = command.map(execArgument)
  if (words.includes(undefined)) return undefined
  return `[Desktop Entry]
Type=Application
Name=Varlo Roda
Comment=Opens Varlo Roda when you log in
Exec=${words.join(' ')}
Terminal=false
X-GNOME-Autostart-enabled=true
`
}

/** A desktop may turn an entry off in place. */
export function autostartOn(entry: string | undefined): boolean {
  return entry !== undefined && !/^(?:Hidden *= *true|X-GNOME-Autostart-enabled *= *false) *$/m.test(entry)
}

/** Points a menu entry at `image`, but only one that starts another version of it from the same folder. */
export function repointedEntry(entry: string, image: string): string {
  const [, version, architecture] = APP_IMAGE_NAME.exec(basename(image)) ?? []
  if (!version || !execArgument(image)) return entry
  const execLine = (path: string) => `Exec=${execArgument(path)} %U`
  const sibling = (other: string) => join(dirname(image), `Varlo-Roda-${other}-linux-${architecture}.AppImage`)
  const startsSibling = (line: string) => line.match(/\d+\.\d+\.\d+/g)?.some((one) => line === execLine(sibling(one)))

  let isOurs = false
  const repointed = mapMainSection(entry, (line) => {
    if (!startsSibling(line)) return line
    isOurs = true
    return execLine(image)
  })
  if (!isOurs) return entry
  return mapMainSection(repointed, (line) => (line.startsWith(VERSION_KEY) ? VERSION_KEY + version : line))
}

function mapMainSection(entry: string, change: (line: string) => string): string {
  let section = ''
  return entry.replace(/[^\r\n]+/g, (line) => {
    if (line.startsWith('[') && line.endsWith(']')) section = line
    return section === '[Desktop Entry]' ? change(line) : line
  })
}
