import { type ChildProcess, spawn } from 'node:child_process'
import { systemProgram } from '@varlo/protocol/node/systemProgram'
import consoleHolder from './scripts/consoleHolder.ps1?raw'
import shellHolder from './scripts/shellHolder.ps1?raw'
import consoleClass from './scripts/VarloConsoles.cs?raw'

export const SHELL_HOLDER_SCRIPT = shellHolder
export const CONSOLE_HOLDER_SCRIPT = `$source = @'\n${consoleClass}\n'@\n${consoleHolder}`

export function startPowerShell(script: string): ChildProcess {
  const [program, ...args] = powerShellCommand(script)
  return spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
}

/** Windows PowerShell 5.1, which every Windows has. */
export function powerShellCommand(script: string): [string, ...string[]] {
  const encoded = Buffer.from(withoutComments(script), 'utf16le').toString('base64')
  const program = systemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe')
  return [program, '-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded]
}

export function endProcessTree(pid: number): void {
  spawn(systemProgram('taskkill.exe'), ['/PID', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true })
    .on('error', () => {})
    .unref()
}

/** Encoded, a script takes nearly three times its length, and a command line holds 32,767 characters. */
function withoutComments(script: string): string {
  return script
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => !/^(#|\/\/|$)/.test(line))
    .join('\n')
}
