import { fitsLoosely } from '@varlo/protocol'
import { type GenericValidator, type Infer, v } from 'convex/values'
import { importPKCS8, SignJWT } from 'jose'

const SETTINGS = ['ID', 'SLUG', 'PRIVATE_KEY', 'CLIENT_ID', 'CLIENT_SECRET']
const ANSWER_WAIT_MS = 10_000

const vUserToken = v.object({ access_token: v.string() })
const vInstallationToken = v.object({ token: v.string() })

/** Its message is a sentence for the person. */
export class GitHubError extends Error {
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

export function failureText(error: unknown): string {
  return error instanceof GitHubError ? error.message : "GitHub didn't answer."
}

export function isMissing(error: unknown): boolean {
  return error instanceof GitHubError && error.status === 404
}

/** Of what an App has no right to read, GitHub may also say that it isn't there. */
export function isKeptFrom(error: unknown): boolean {
  return isMissing(error) || (error instanceof GitHubError && error.status === 403)
}

export function isConfigured(): boolean {
  return SETTINGS.every((name) => process.env[`GITHUB_APP_${name}`])
}

export function webAddress(path: string): string {
  return (process.env.GITHUB_URL ?? 'https://github.com') + path
}

/** Without a token GitHub shows what is public. */
export function ask<Shape extends GenericValidator>(path: string, shape: Shape, token?: string, method = 'GET') {
  const headers = { accept: 'application/vnd.github+json', ...(token && { authorization: `Bearer ${token}` }) }
  return send((process.env.GITHUB_API_URL ?? 'https://api.github.com') + path, { method, headers }, shape)
}

/** For the person whom GitHub sent back with this code. */
export async function userToken(code: string): Promise<string> {
  const { GITHUB_APP_CLIENT_ID: client_id, GITHUB_APP_CLIENT_SECRET: client_secret } = process.env
  const headers = { accept: 'application/json', 'content-type': 'application/json' }
  const request = { method: 'POST', headers, body: JSON.stringify({ client_id, client_secret, code }) }
  return (await send(webAddress('/login/oauth/access_token'), request, vUserToken)).access_token
}

export async function installationToken(installationId: number): Promise<string> {
  const path = `/app/installations/${installationId}/access_tokens`
  return (await ask(path, vInstallationToken, await appToken(), 'POST')).token
}

export async function appToken(): Promise<string> {
  const key = await importPKCS8(process.env.GITHUB_APP_PRIVATE_KEY ?? '', 'RS256').catch(() => {
    throw new GitHubError("The room's GITHUB_APP_PRIVATE_KEY isn't a key in PKCS #8 form.")
  })
  // GitHub's clock may be behind ours.
  const issuedAt = Math.floor(Date.now() / 1000) - 60
  const claims = { iss: process.env.GITHUB_APP_ID, iat: issuedAt, exp: issuedAt + 600 }
  return new SignJWT(claims).setProtectedHeader({ alg: 'RS256' }).sign(key)
}

async function send<Shape extends GenericValidator>(
  address: string,
  request: { method: string; headers: Record<string, string>; body?: string },
  shape: Shape,
): Promise<Infer<Shape>> {
  const headers = { ...request.headers, 'user-agent': 'varlo-room' }
  const response = await fetch(address, { ...request, headers, signal: AbortSignal.timeout(ANSWER_WAIT_MS) })
  if (!response.ok) throw new GitHubError(`GitHub answered with status ${response.status}.`, response.status)
  const answer: unknown = await response.json()
  if (!fitsLoosely(shape, answer)) throw new GitHubError("GitHub's answer couldn't be read.")
  return answer
}
