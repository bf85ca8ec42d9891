import { isRecord } from '@varlo/protocol/isRecord'
import { SECOND_MS } from '../../lib/durations'
import { EMBED_URL } from '../../lib/sharedBrowsers'

export const KEY_SETTING = 'HYPERBEAM_API_KEY'

const ENGINE = 'https://engine.hyperbeam.com'
const ANSWER_WAIT_MS = 20 * SECOND_MS
const WARNING_SECONDS = 60
// The room ends a session itself. These later limits catch one that it has lost track of.
const UNWATCHED_SECONDS = 6 * 60
const SPARE_SECONDS = 60

export interface Session {
  sessionId: string
  embedUrl: string
  adminToken: string
}

export interface SessionPlan {
  url?: string
  idleMinutes: number
  longestMinutes: number
  /** The profile to load and save to; true for a new one, which gets the session's id. */
  profile?: string | true
}

/** Its message is for people, and holds nothing of the request. */
export class ServiceError extends Error {}

export function isConfigured(): boolean {
  return Boolean(process.env[KEY_SETTING])
}

export function startSession({ url, idleMinutes, longestMinutes, profile }: SessionPlan, bearer: string) {
  return createSession({
    start_url: url,
    control_disable_default: true,
    auth: { type: 'webhook', value: { url: `${process.env.CONVEX_SITE_URL}/hyperbeam/authorize`, bearer } },
    timeout: {
      inactive: idleMinutes * 60,
      absolute: longestMinutes * 60 + SPARE_SECONDS,
      offline: UNWATCHED_SECONDS,
      warning: WARNING_SECONDS,
    },
    profile: profile && { load: profile === true ? undefined : profile, save: profile },
  })
}

/** The service saves a profile as its session ends. */
export async function endSession(sessionId: string): Promise<void> {
  await askEngine('DELETE', `/${encodeURIComponent(sessionId)}`)
}

export async function isSessionAlive(sessionId: string): Promise<boolean> {
  const answer = await askEngine('GET', `/${encodeURIComponent(sessionId)}`)
  return answer !== undefined && !answer.termination_date
}

/** A profile can't be deleted, only saved over. */
export async function overwriteProfile(profile: string): Promise<void> {
  const { sessionId } = await createSession({ profile: { save: profile }, timeout: { absolute: SPARE_SECONDS } })
  await endSession(sessionId)
}

/** False when the service doesn't know that viewer. */
export function setControl(session: Session, userId: string, isOn: boolean): Promise<boolean> {
  return askSession(session, 'setPermissions', [userId, { control_disabled: !isOn }])
}

/** Asks whether they are out: a service without this call would answer as it does about a stranger. */
export async function removeViewer(session: Session, userId: string): Promise<boolean> {
  await askSession(session, 'kick', [userId])
  if (await setControl(session, userId, false)) throw new ServiceError("Hyperbeam didn't put a viewer out.")
  return true
}

export function openInSession(session: Session, url: string): Promise<boolean> {
  return askSession(session, 'tabs.update', [{ url }])
}

async function createSession(settings: object): Promise<Session> {
  const {
    session_id: sessionId,
    embed_url: embedUrl,
    admin_token: adminToken,
  } = (await askEngine('POST', '', settings)) ?? {}
  const isWhole = typeof sessionId === 'string' && typeof embedUrl === 'string' && typeof adminToken === 'string'
  if (isWhole && EMBED_URL.test(embedUrl)) return { sessionId, embedUrl, adminToken }
  throw new ServiceError("Hyperbeam's answer couldn't be read.")
}

function askEngine(method: string, path: string, body?: object) {
  return ask(method, new URL(`/v0/vm${path}`, ENGINE), process.env[KEY_SETTING] ?? '', body)
}

async function askSession({ embedUrl, adminToken }: Session, name: string, args: unknown[]): Promise<boolean> {
  const { origin, pathname } = new URL(embedUrl)
  return (await ask('POST', new URL(`${pathname}/${name}`, origin), adminToken, args)) !== undefined
}

/** Nothing for what the service doesn't have. */
async function ask(method: string, address: URL, bearer: string, body?: object) {
  const elsewhere = process.env.HYPERBEAM_API_URL
  const response = await fetch(elsewhere ? new URL(address.pathname, elsewhere) : address, {
    method,
    headers: { authorization: `Bearer ${bearer}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(ANSWER_WAIT_MS),
  }).catch((cause) => {
    throw new ServiceError("Hyperbeam didn't answer.", { cause })
  })
  const answer: unknown = await response.json().catch(() => undefined)
  if (response.status === 404) return undefined
  if (response.status === 401) throw new ServiceError('Hyperbeam refused the API key.')
  if (!response.ok) throw new ServiceError(`Hyperbeam answered ${response.status}.`)
  return isRecord(answer) ? answer : {}
}
