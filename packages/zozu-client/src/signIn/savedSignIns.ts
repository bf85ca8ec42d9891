import { isRecord } from '@varlo/protocol/isRecord'
import type { Fetch } from '../client/requests'
import { isCliSignInToken, ZozuClient } from '../client/zozuClient'
import { configPath, readSavedConfig, type SavedConfig, type SavedSignIn, saveConfig } from '../config'
import { CliError, hasCode } from '../errors'
import type { Env } from '../home'
import { plural } from '../plural'

// A sign-in that still works is never forgotten: it stays in `unrevoked` until the room confirms that it is revoked.

const RUNS_ENDED = 'Agent sessions that joined with the earlier one have ended. Run `varlo join` in them again.'

interface Surroundings {
  env: Env
  fetch: Fetch
  err(text: string): unknown
  json(): boolean
}

/** Saves a credential and has the sign-in that it replaces revoked. Answers what to tell the person. */
export async function saveReplacing(around: Surroundings, saved: SavedConfig, next: SavedConfig & { url: string }) {
  const { env, err, json } = around
  const earlier = saved.unrevoked ?? []
  const signIn = signInOf(saved)
  if (!signIn || signIn === next.key) return `Saved to ${await saveConfig(env, { ...next, unrevoked: earlier })}`
  const replaced = { url: saved.url ?? next.url, signIn }
  // Written before the room is told, in case this run is cut short.
  const savedTo = `Saved to ${await saveConfig(env, { ...next, unrevoked: [...earlier, replaced] })}`
  const revoked = await revokeSignIn(around, replaced)
  if (revoked) {
    await saveConfig(env, { ...next, unrevoked: earlier })
    return revoked.hasEndedRuns && !json() ? `${savedTo}\n${RUNS_ENDED}` : savedTo
  }
  await err(
    `Warning: couldn't revoke the sign-in this one replaces, because ${replaced.url} didn't answer. ` +
      'It still works until it expires (at most 30 days). Run `varlo logout --pending` to revoke it.\n',
  )
  return savedTo
}

/** Answers what to tell the person. */
export async function signOut(around: Surroundings): Promise<string> {
  const { env } = around
  const saved = await readSavedConfig(env)
  const { url, key, unrevoked: earlier = [] } = saved
  const signIn = signInOf(saved)
  const note = env.VARLO_AGENT_KEY ? '\nVARLO_AGENT_KEY is still set in this shell, and commands still use it.' : ''
  if (!signIn && !key && earlier.length === 0) return `Not signed in on this computer.${note}`

  const left = await revokeAll(around, earlier)
  const revokedCount = earlier.length - left.length
  const sentences: string[] = []
  if (signIn) {
    const isRevoked = url !== undefined && (await revokeSignIn(around, { url, signIn }))
    if (url && !isRevoked) left.push({ url, signIn })
    sentences.push(isRevoked ? "Signed out: this computer's sign-in is revoked." : "Forgot this computer's sign-in.")
  } else if (key) {
    sentences.push(
      `Removed the agent key from ${configPath(env)}. It still works wherever else it's used, until it's revoked in the app.`,
    )
  }
  if (revokedCount > 0) sentences.push(`Revoked ${plural(revokedCount, 'replaced sign-in')}.`)
  await saveConfig(env, { url, unrevoked: left })
  if (left.length === 0) return sentences.join(' ') + note
  throw new CliError('revoke_failed', `${sentences.join(' ')} But ${stillWorking(left.length)}${note}`)
}

/** Answers what to tell the person. */
export async function revokePending(around: Surroundings): Promise<string> {
  const saved = await readSavedConfig(around.env)
  if (!saved.unrevoked) return 'No replaced sign-ins are waiting to be revoked.'
  const left = await revokeAll(around, saved.unrevoked)
  await saveConfig(around.env, { ...saved, unrevoked: left })
  const all = plural(saved.unrevoked.length, 'replaced sign-in')
  if (left.length === 0) return `Revoked ${all}.`
  throw new CliError('revoke_failed', `${left.length} of ${all}: ${stillWorking(left.length)}`)
}

/** With a room on this computer a person's sign-in is given to `login --key`, and must be revoked all the same. */
function signInOf({ signIn, key }: SavedConfig): string | undefined {
  return signIn ?? (key && isCliSignInToken(key) ? key : undefined)
}

/** Answers those that the room didn't confirm. */
async function revokeAll(around: Surroundings, signIns: SavedSignIn[]): Promise<SavedSignIn[]> {
  const left: SavedSignIn[] = []
  for (const entry of signIns) if (!(await revokeSignIn(around, entry))) left.push(entry)
  return left
}

/** Nothing when the room didn't confirm it. */
async function revokeSignIn({ fetch }: Surroundings, { url, signIn }: SavedSignIn) {
  try {
    const answer = await new ZozuClient({ url, key: signIn, fetch }).call('people.revokeSignIn')
    return { hasEndedRuns: isRecord(answer) && Number(answer.endedRuns) > 0 }
  } catch (error) {
    return hasCode(error, 'unauthenticated') ? { hasEndedRuns: false } : undefined
  }
}

function stillWorking(count: number): string {
  return (
    `${plural(count, 'sign-in')} couldn't be revoked because the room didn't answer, and still work until they ` +
    'expire (at most 30 days). Run `varlo logout --pending` to try again.'
  )
}
