import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { systemProgram } from '@varlo/protocol/node/systemProgram'
import { quoteCmdArgument } from '@varlo/protocol/quoting'
import { type Environment, envValue, type Platform } from './environment'
import { resolveExecutable } from './executables'

type Invocation = { file: string; args: string[]; windowsVerbatimArguments?: true }

export function spawnExecutable(
  executable: string,
  args: string[],
  options: SpawnOptions = {},
  platform: Platform = process.platform,
): ChildProcess {
  const env = options.env ?? process.env
  const resolved = resolveExecutable(executable, env, platform)
  // What isn't on PATH, Windows would still run from the current folder, which may be anyone's repository.
  const missing = platform === 'win32' ? systemProgram(executable) : executable
  const invocation: Invocation = resolved ? invocationOf(resolved, args, env, platform) : { file: missing, args }
  const { file, args: words, ...extra } = invocation
  return spawn(file, words, { windowsHide: true, ...options, ...extra })
}

/** Windows can't start a batch file by itself, and many tools are installed as one. */
export function invocationOf(file: string, args: string[], env: Environment, platform: Platform): Invocation {
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(file)) return { file, args }
  const line = [file, ...args].map(quoteCmdArgument).join(' ')
  const cmd = envValue(env, 'ComSpec', platform) ?? 'cmd.exe'
  return { file: cmd, args: ['/d', '/s', '/c', `"${line}"`], windowsVerbatimArguments: true }
}
