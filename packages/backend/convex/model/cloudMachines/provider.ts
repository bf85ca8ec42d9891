/*
 * Speaks to Vercel's sandbox API: starts, stops and deletes a box and tells when its session ends.
 * Boxes are looked up by `resourceName` each time, so callers keep no session id. Each request
 * goes through `ask`, which throws a `ProviderError` for a refusal; `unlessMissing` turns a 404
 * into `undefined` for lookups and deletes. `askProvider` returns failures as text, whereas
 * `sessionEnd` lets a failed lookup throw.
 */
import { fitsLoosely } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { isRecord } from '@varlo/protocol/isRecord'
import { type Infer, v } from 'convex/values'
import { MINUTE_MS } from '../../lib/durations'
import { publishedRelease } from '../machines/release'
import type { CallKind, Outcome } from './answers'
import { bootScript } from './bootScript'

const SETTINGS = ['VERCEL_TOKEN', 'VERCEL_TEAM_ID', 'VERCEL_PROJECT_ID', 'VARLO_BRIDGE_TARBALL_URL']
// The longest session that every plan allows.
const SESSION_MS = 45 * MINUTE_MS
const PROLONG_MS = 30 * MINUTE_MS
const ANSWER_WAIT_MS = MINUTE_MS
const MAX_ERROR_LENGTH = 200
/**
 * A session with any other status is treated as still live.
 */
const ENDED = ['stopped', 'failed', 'aborted']

export const vBox = v.object({ resourceName: v.string(), vcpus: v.number(), region: v.string() })
type Box = Infer<typeof vBox>

const vSession = v.object({
  id: v.string(),
  status: v.string(),
  timeout: v.number(),
  createdAt: v.number(),
  startedAt: v.optional(v.number()),
})
const vWithSession = v.object({ session: vSession })
const vRefusal = v.object({ error: v.object({ message: v.string() }) })
type Session = Infer<typeof vSession>

/**
 * `status` is set only when the provider answered with an HTTP error. These messages reach the
 * caller of `askProvider` word for word.
 */
class ProviderError extends Error {
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

/**
 * An empty variable counts as missing. A tarball URL without a usable release is reported as the
 * missing checksum: with only `VERCEL_TOKEN` unset and such a URL, the result is `VERCEL_TOKEN`
 * and `VARLO_BRIDGE_TARBALL_SHA256`.
 */
export function missingSettings(): string[] {
  const missing = SETTINGS.filter((name) => !process.env[name])
  const isUnusable = process.env.VARLO_BRIDGE_TARBALL_URL && !publishedRelease()
  return isUnusable ? [...missing, 'VARLO_BRIDGE_TARBALL_SHA256'] : missing
}

/** In an action. What goes wrong comes back as `error`. */
export async function askProvider(kind: CallKind, box: Box, makeCode: () => Promise<string>): Promise<Outcome> {
  try {
    // `makeCode` runs only for a start. The `await` before returning keeps a rejection inside this
    // `try`; without it the caller would get a throw instead of `error`.
    if (kind === 'start') return await startBox(box, await makeCode())
    await (kind === 'stop' ? stopBox(box.resourceName) : deleteBox(box.resourceName))
    return {}
  } catch (error) {
    // Timeouts, network failures and errors from `makeCode` all end up as the general sentence.
    return { error: error instanceof ProviderError ? error.message : "The provider didn't answer." }
  }
}

/** When the box's session ends; nothing when it has ended. */
export async function sessionEnd(name: string, prolong: boolean): Promise<number | undefined> {
  const session = await findSession(name)
  if (!session || ENDED.includes(session.status)) return undefined
  if (!prolong) return endOf(session)
  // Past the plan's longest session the provider refuses, and ends the box when its time is up.
  const prolonged = ask('POST', `${sessionPath(session)}/extend-timeout`, { duration: PROLONG_MS })
  // The fallback covers only a failed request, which leaves the old end in force. An answer that
  // succeeds but can't be read still throws, because `sessionIn` runs outside that handler.
  return endOf(await prolonged.then(sessionIn, () => session))
}

async function startBox(box: Box, code: string): Promise<Outcome> {
  // Checked before the lookup, which may already resume the box, so that nothing is started
  // without a release to install.
  const release = publishedRelease()
  if (!release) throw new ProviderError('The room has no bridge release to install.')
  // Asking with `resume` makes the lookup itself bring a stopped box back. A repeated start
  // therefore finds the box by name and creates one only after a 404.
  const found = await findBox(box.resourceName, true)
  const session = found ? sessionIn(found) : await createBox(box)
  const env = { BOOT_CODE: code, BOOT_ROOM: process.env.CONVEX_CLOUD_URL ?? '' }
  await ask('POST', `${sessionPath(session)}/cmd`, {
    command: 'sh',
    args: ['-c', bootScript(release)],
    env,
    sudo: false,
  })
  // `wasUp` is true only for a box that existed and wasn't resumed by this lookup. A newly created
  // box gives false.
  return { sessionEndsAt: endOf(session), wasUp: isRecord(found) && found.resumed !== true }
}

async function createBox({ resourceName, vcpus, region }: Box): Promise<Session> {
  const created = await ask('POST', '/v3/sandboxes', {
    projectId: process.env.VERCEL_PROJECT_ID,
    ports: [],
    timeout: SESSION_MS,
    resources: { vcpus },
    name: resourceName,
    persistent: true,
    // Its disk never expires, and only the newest copy is kept and paid for.
    snapshotExpiration: 0,
    keepLastSnapshots: { count: 1 },
    region,
  })
  return sessionIn(created)
}

async function stopBox(name: string): Promise<void> {
  const session = await findSession(name)
  if (!session || ENDED.includes(session.status)) return
  const { status } = sessionIn(await ask('POST', `${sessionPath(session)}/stop`))
  // A stop that was accepted but is still in progress counts as a failed try. A later try finds
  // the session ended and returns quietly above.
  if (!ENDED.includes(status)) throw new ProviderError(`The provider hasn't finished stopping it (${status}).`)
}

async function deleteBox(name: string): Promise<void> {
  // A box that is already gone counts as deleted, so the call can be repeated after a lost answer.
  await ask('DELETE', boxPath(name, { deleteOrphanSnapshots: 'true' })).catch(unlessMissing)
}

async function findSession(name: string): Promise<Session | undefined> {
  const found = await findBox(name, false)
  return found ? sessionIn(found) : undefined
}

function findBox(name: string, resume: boolean): Promise<unknown> {
  return ask('GET', boxPath(name, { resume: String(resume) })).catch(unlessMissing)
}

function unlessMissing(error: unknown): undefined {
  if (error instanceof ProviderError && error.status === 404) return undefined
  throw error
}

function boxPath(name: string, query: Record<string, string>): string {
  const search = new URLSearchParams({ projectId: process.env.VERCEL_PROJECT_ID ?? '', ...query })
  return `/v2/sandboxes/${encodeURIComponent(name)}?${search}`
}

function sessionPath({ id }: Session): string {
  return `/v2/sandboxes/sessions/${encodeURIComponent(id)}`
}

function sessionIn(answer: unknown): Session {
  if (fitsLoosely(vWithSession, answer)) return answer.session
  throw new ProviderError("The provider's answer couldn't be read.")
}

/**
 * Counts from the creation until a start time is known. Created at 1,000,000 with a timeout of
 * 2,700,000 and no `startedAt`, it ends at 3,700,000.
 */
function endOf({ startedAt, createdAt, timeout }: Session): number {
  return (startedAt ?? createdAt) + timeout
}

async function ask(method: string, path: string, body?: object): Promise<unknown> {
  // `teamId` is added through `searchParams` because some paths already carry a query.
  const address = new URL((process.env.VERCEL_API_URL ?? 'https://vercel.com/api') + path)
  address.searchParams.set('teamId', process.env.VERCEL_TEAM_ID ?? '')
  const response = await fetch(address.href, {
    method,
    headers: { authorization: `Bearer ${process.env.VERCEL_TOKEN}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(ANSWER_WAIT_MS),
  })
  // An empty or non-JSON body becomes an empty object, so a delete can succeed without one. Where
  // a session is needed, `sessionIn` rejects that object.
  const answer: unknown = await response.json().catch(() => ({}))
  if (response.ok) return answer
  const why = fitsLoosely(vRefusal, answer) ? `: ${cutWhole(answer.error.message, MAX_ERROR_LENGTH)}` : '.'
  throw new ProviderError(`The provider answered with status ${response.status}${why}`, response.status)
}
