import { systemProgram } from './systemProgram'

/** The words that open an address or a folder with the person's own program for it, without a shell. */
export function systemOpener(target: string, platform = process.platform): [program: string, ...args: string[]] {
  if (platform === 'win32') return [systemProgram('rundll32.exe'), 'url.dll,FileProtocolHandler', target]
  return [platform === 'darwin' ? 'open' : 'xdg-open', target]
}
