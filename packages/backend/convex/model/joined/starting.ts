import { vRunHearing } from '@varlo/protocol'
import { type ObjectType, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { type PersonCredential, RUN_TOKEN_PREFIX } from '../functions/credentials'
import { chooseMember } from '../functions/realms'
import { refuse } from '../functions/refuse'
import { shortened } from '../messages/words'
import { getRow } from '../rows'
import { addRun, changeRun } from '../runs/lifecycle'
import { hashSecret, newSecret } from '../secrets'
import { getTeam } from '../teams/teams'
import { HEARTBEAT_MS, noteBeat } from './beats'
import { endJoined } from './ending'
import { liveJoinsOf, MAX_JOINED_RUNS } from './joined'

const MAX_HARNESS_LENGTH = 64
const MAX_SESSION_REF_LENGTH = 512
const MAX_TITLE_LENGTH = 200

export const joinFields = {
  teamId: v.optional(v.id('teams')),
  harness: v.string(),
  sessionRef: v.string(),
  hearing: vRunHearing,
  title: v.optional(v.string()),
  open: v.optional(v.boolean()),
}
type Join = ObjectType<typeof joinFields>

export interface Started {
  token: string
  label: string
  heartbeatMs: number
  open: boolean
  runId?: Id<'runs'>
  teamId?: Id<'teams'>
  team?: string
}

/** A session that joins again keeps its run and gets a new token, which stops the one before. */
export async function startJoined(ctx: MutationCtx, credential: PersonCredential, join: Join): Promise<Started> {
  if (credential.kind !== 'signIn') refuse('forbidden', 'Only a command line can join. Sign in with varlo login.')
  const { person, signIn } = credential
  const { teamId, hearing } = join
  const session = { personId: person._id, ...requireSession(join) }
  const member = teamId && (await chooseMember(ctx, credential, teamId))
  const earlier = await lastJoin(ctx, session)
  const earlierRun = earlier && (await getRow(ctx, earlier.runId))
  const isEarlierLive = earlier !== null && earlier.endedAt === undefined
  if (!isEarlierLive && (await liveJoinsOf(ctx, person._id)).length >= MAX_JOINED_RUNS) {
    refuse('conflict', `${MAX_JOINED_RUNS} sessions of yours have joined. Run varlo leave in one of them first.`)
  }

  const token = newSecret(RUN_TOKEN_PREFIX)
  const access = { signInId: signIn._id, tokenHash: hashSecret(token) }
  const title = shortened(join.title?.trim() ?? '', MAX_TITLE_LENGTH) || earlierRun?.title
  const told = { hearing, title, open: join.open || (earlierRun?.open ?? false) }
  if (isEarlierLive && earlierRun && earlierRun.teamId === teamId) {
    await ctx.db.patch(earlier._id, access)
    await noteBeat(ctx, earlier._id)
    await changeRun(ctx, earlierRun, told)
    return started(ctx, token, { ...earlierRun, ...told })
  }
  if (earlier) await endJoined(ctx, earlier, 'This session joined again, elsewhere.')
  const starter = { teamId, startedBy: member?._id, starterName: person.name }
  const run = await addRun(ctx, { ...starter, ...told, harness: session.harness, joined: true })
  await noteBeat(ctx, await ctx.db.insert('joinedRuns', { runId: run._id, ...session, ...access }))
  return started(ctx, token, run)
}

function requireSession({ harness: typed, sessionRef }: Join) {
  const harness = typed.trim().toLowerCase()
  if (harness === '' || harness.length > MAX_HARNESS_LENGTH || /\p{Control}/u.test(harness)) {
    refuse('invalid', `Pass harness as a name of up to ${MAX_HARNESS_LENGTH} characters, such as claude-code.`)
  }
  if (sessionRef === '' || sessionRef.length > MAX_SESSION_REF_LENGTH) {
    refuse('invalid', `Pass sessionRef as 1 to ${MAX_SESSION_REF_LENGTH} characters.`)
  }
  return { harness, sessionRef }
}

function lastJoin(ctx: MutationCtx, session: Pick<Doc<'joinedRuns'>, 'personId' | 'harness' | 'sessionRef'>) {
  return ctx.db
    .query('joinedRuns')
    .withIndex('by_session', (q) =>
      q.eq('personId', session.personId).eq('harness', session.harness).eq('sessionRef', session.sessionRef),
    )
    .order('desc')
    .first()
}

async function started(
  ctx: MutationCtx,
  token: string,
  { _id: runId, teamId, label, open }: Doc<'runs'>,
): Promise<Started> {
  const always = { token, label, heartbeatMs: HEARTBEAT_MS }
  if (!teamId) return { ...always, open: false }
  return { ...always, open: open === true, runId, teamId, team: (await getTeam(ctx, teamId)).name }
}
