/*
 * Obtains a session with a T3 Code server by exchanging a pairing token. When the caller brings no
 * token, the t3 CLI is run to print one, which is done only for a loopback address and needs the
 * CLI to be found on this machine.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Environment, resolveExecutable } from '../../platform'
import { jsonCommand } from '../process'
import { record, text } from './readers'
import { exchangePairingToken, T3_CLIENT_LABEL, T3_SCOPES, type T3Session } from './t3client'

export const T3_DEFAULT_URL = 'http://127.0.0.1:3773'

type PairingOptions = { url?: string; token?: string; executable?: string; baseDir?: string }

export async function pairWithT3({ url = T3_DEFAULT_URL, token, ...tool }: PairingOptions = {}): Promise<T3Session> {
  return exchangePairingToken(url, token ?? (await makePairingToken(url, tool)))
}

export function t3Executable(env: Environment = process.env): string | undefined {
  // A set VARLO_T3 is final: if it resolves to nothing, the other places aren't searched.
  if (env.VARLO_T3) return resolveExecutable(env.VARLO_T3, env)
  // A bridge that the app started has a short search path, which seldom holds the folder where T3 Code installs it.
  return resolveExecutable('t3', env) ?? resolveExecutable(join(homedir(), '.t3', 'bin', 't3'), env)
}

export function isLoopback(url: string): boolean {
  // The pattern covers the whole hostname, so a name that merely begins with localhost fails. IPv6
  // hostnames keep their brackets in URL, hence those in the pattern.
  return URL.canParse(url) && /^(localhost|\[::1\]|127(\.\d{1,3}){3})$/.test(new URL(url).hostname)
}

async function makePairingToken(url: string, { executable = t3Executable(), baseDir }: PairingOptions) {
  if (!isLoopback(url)) {
    const host = URL.canParse(url) ? new URL(url).host : url
    throw new Error(
      `Only a T3 Code server on this machine can be paired by itself, not ${host}. Run varlo-bridge t3-pair --url <url> --token <token>.`,
    )
  }
  if (!executable) throw new Error("T3 Code's t3 CLI isn't installed on this machine.")
  // The token lasts five minutes, which is enough because pairWithT3 exchanges it straight away.
  const printed = await jsonCommand(executable, [
    ...['auth', 'pairing', 'create'],
    ...T3_SCOPES.flatMap((scope) => ['--scope', scope]),
    ...['--ttl', '5m', '--label', T3_CLIENT_LABEL, '--json'],
    ...(baseDir ? ['--base-dir', baseDir] : []),
  ])
  const { credential } = record({ credential: text })(printed)
  if (!credential) throw new Error('t3 auth pairing create printed no credential.')
  return credential
}
