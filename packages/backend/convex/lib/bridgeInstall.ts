import { psQuote, shQuote } from '@varlo/protocol/quoting'
import { type BridgeRelease, plainUrl, usableRelease } from './bridgeRelease'

// The commands that put the bridge on a computer without the app. People paste them; cloud machines run them.

export const OS_LABEL = { macos: 'macOS', linux: 'Linux', windows: 'Windows' }
export type Os = keyof typeof OS_LABEL

export const FILE = 'varlo-bridge.tgz'
export const UNIX_PREFIX = '$HOME/.varlo-zozu/programs'
export const LINUX_PREREQUISITES = 'sudo apt-get install -y curl nodejs npm'

// The terminal module comes prebuilt, so no package has a reason to run a script. Many systems still install an older
// Node.js, and npm would only warn.
const INSTALL = 'install --global --ignore-scripts --engine-strict'

export function installCommand(os: Os, release: BridgeRelease): string | null {
  return usableRelease(release) && installLine(os, release.url, release.sha256)
}

/** npm verifies no hash that comes with an address, so the check is a command of its own. */
export function installLine(os: Os, url: string, sha256: string): string {
  if (os === 'windows') {
    return [
      `Invoke-WebRequest -UseBasicParsing ${psQuote(url)} -OutFile ${FILE}`,
      `if ((Get-FileHash ${FILE} -Algorithm SHA256).Hash -ne ${psQuote(sha256)}) { throw "${FILE} doesn't match the room's sha256" }`,
      `npm.cmd ${INSTALL} .\\${FILE}`,
      `Remove-Item ${FILE}`,
    ].join('; ')
  }
  return [
    `curl -fsSLo ${FILE} ${shQuote(url)}`,
    `echo ${shQuote(`${sha256}  ${FILE}`)} | ${os === 'macos' ? 'shasum -a 256 -c' : 'sha256sum -c -'}`,
    `npm ${INSTALL} --prefix "${UNIX_PREFIX}" ./${FILE}`,
    `rm ${FILE}`,
  ].join(' && ')
}

/** It begins with a line break: the file's last line may have none. */
export function pathLine(os: Os): string | null {
  if (os === 'windows') return null
  const line = shQuote(`export PATH="${UNIX_PREFIX}/bin:$PATH"`)
  return `printf '\\n%s\\n' ${line} >> ${os === 'macos' ? '~/.zprofile' : '~/.bashrc'}`
}

/** PowerShell runs the `.cmd` form whether or not scripts are allowed. */
export function bridgeProgram(os: Os): string {
  return os === 'windows' ? 'varlo-bridge.cmd' : 'varlo-bridge'
}

/** The shell itself runs `echo`, so no other user of that machine can read the code among a program's arguments. */
export function pairCommand(program: string, code: string, url: string): string {
  const shownCode = /^[A-Za-z0-9-]{4,64}$/.test(code) ? code : '<pairing code>'
  return `echo ${shownCode} | ${program} pair --url ${plainUrl(url, ['https:', 'http:']) ?? '<your Convex URL>'}`
}

export function osOf(platform: string | undefined): Os {
  return platform === 'win32' ? 'windows' : platform === 'linux' ? 'linux' : 'macos'
}
