/** The words that open an address or a folder with the person's own program for it, without a shell. */
export function systemOpener(target: string, platform = process.platform): [program: string, ...args: string[]] {
  if (platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', target]
  return [platform === 'darwin' ? 'open' : 'xdg-open', target]
}
