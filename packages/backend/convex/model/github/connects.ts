import { type Infer, v } from 'convex/values'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { getMember, isAdmin } from '../members/members'
import { getRow } from '../rows'
import { hashCode, hashSecret, newSecret } from '../secrets'
import { accountsOf, addAccount, MAX_ACCOUNTS, removeAccount } from './accounts'
import { isConfigured, webAddress } from './client'
import { type Offer, vOffer } from './tables'

const CONNECT_LIFE_MS = 30 * MINUTE_MS
const CHECK_STALE_MS = MINUTE_MS
const MAX_CONNECTS = 10
const EXPIRED = 'This connect has expired. Start again.'

const WHY: Record<NonNullable<Offer['refusal']>, string> = {
  owner: 'Only an owner of this organization on GitHub can connect it.',
  admin: 'Only admins of this team can connect an organization.',
  self: 'Only its owner can connect a personal account.',
  limit: 'Only the first 50 accounts are checked. Start again and choose this one on GitHub.',
}

export const vReturn = v.union(
  v.object({ cancelled: v.string() }),
  v.object({ githubLogin: v.string(), userToken: v.string(), codeHash: v.string(), offers: v.array(vOffer) }),
)
export const vChecked = v.union(v.object({ refused: v.string() }), v.object({ offer: vOffer }))

type Connect = Doc<'githubConnects'>
type Member = Doc<'members'>

export async function startConnect(ctx: MutationCtx, member: Member): Promise<{ url: string }> {
  if (!isConfigured()) refuse('conflict', "GitHub isn't configured for this room.")
  const earlier = await connectsOf(ctx, member)
  if (earlier[0] && earlier.length >= MAX_CONNECTS) await ctx.db.delete(earlier[0]._id)
  const state = newSecret()
  const expiresAt = Date.now() + CONNECT_LIFE_MS
  const whose = { teamId: member.teamId, memberId: member._id }
  const fields = { ...whose, stateHash: hashSecret(state), expiresAt, accounts: [] }
  const connectId = await ctx.db.insert('githubConnects', { ...fields, status: 'started' })
  await ctx.scheduler.runAt(expiresAt, internal.github.forgetConnect, { connectId })
  return { url: webAddress(`/apps/${process.env.GITHUB_APP_SLUG}/installations/new?state=${state}`) }
}

/** A state works once. */
export async function takeState(ctx: MutationCtx, state: string) {
  const connect = await ctx.db
    .query('githubConnects')
    .withIndex('by_stateHash', (q) => q.eq('stateHash', hashSecret(state)))
    .first()
  if (!connect || connect.expiresAt <= Date.now()) return null
  await ctx.db.patch(connect._id, { stateHash: undefined })
  const [member, team] = [await getMember(ctx, connect.memberId), await getRow(ctx, connect.teamId)]
  return { connectId: connect._id, memberName: member.name, teamName: team.name }
}

export async function keepReturn(ctx: MutationCtx, connect: Connect, returned: Infer<typeof vReturn>): Promise<void> {
  if ('cancelled' in returned) return ctx.db.patch(connect._id, { status: 'cancelled', ...returned })
  const { offers, ...person } = returned
  await ctx.db.patch(connect._id, { status: 'choosing', ...person, accounts: offers })
}

export async function showConnects(ctx: QueryCtx, member: Member) {
  const { name: teamName } = await getRow(ctx, member.teamId)
  const memberIsAdmin = await isAdmin(ctx, member)
  const connectedIds = (await accountsOf(ctx, member.teamId)).map(({ installationId }) => installationId)
  const returned = (await connectsOf(ctx, member)).filter(({ status }) => status !== 'started')
  return returned.map((connect) => {
    const { _id: connectId, expiresAt, status, githubLogin, connectedLogin, cancelled, checkStaleAt } = connect
    const needsCode = connect.codeHash !== undefined
    const accounts = (needsCode ? [] : connect.accounts).map((offer) => {
      const refusal = refusalFor(offer, memberIsAdmin)
      const connected = connectedIds.includes(offer.installationId)
      const checking = status === 'checking' && connect.checkedId === offer.installationId
      return {
        ...offer,
        refusal,
        why: refusal && WHY[refusal],
        canConnect: !refusal && !connected,
        connected,
        checking,
      }
    })
    return {
      connectId,
      expiresAt,
      status,
      githubLogin,
      teamName,
      connectedLogin,
      cancelled,
      checkStaleAt,
      needsCode,
      accounts,
    }
  })
}

export async function findOwnConnect(ctx: QueryCtx, member: Member, connectId: Id<'githubConnects'>) {
  const connect = await ctx.db.get(connectId)
  return connect?.memberId === member._id ? connect : undefined
}

/** Anyone can pass their install link on. Only the code shows that the member is who signed in at GitHub. */
export async function takeCode(ctx: MutationCtx, member: Member, connectId: Id<'githubConnects'>, code: string) {
  const { codeHash } = await requireReturned(ctx, member, connectId)
  if (codeHash && codeHash !== hashCode(code)) refuse('invalid', "That isn't the code that your browser shows.")
  await ctx.db.patch(connectId, { codeHash: undefined })
}

export async function beginCheck(ctx: MutationCtx, member: Member, connectId: Id<'githubConnects'>, checkedId: number) {
  const connect = await requireReturned(ctx, member, connectId)
  if (connect.codeHash) refuse('conflict', 'First enter the code that your browser shows.')
  if (connect.status === 'checking' && Date.now() < (connect.checkStaleAt ?? 0)) {
    refuse('conflict', 'Another account is being checked. Try again in a moment.')
  }
  const offer = connect.accounts.find(({ installationId }) => installationId === checkedId)
  if (!offer) refuse('invalid', "This connect doesn't offer that account.")
  const refusal = refusalFor(offer, await isAdmin(ctx, member))
  if (refusal) refuse('forbidden', WHY[refusal])
  const checkStaleAt = Date.now() + CHECK_STALE_MS
  await ctx.db.patch(connectId, { status: 'checking', checkedId, checkStaleAt })
  const check = { connectId, checkStaleAt, installationId: checkedId, userToken: connect.userToken }
  await ctx.scheduler.runAfter(0, internal.github.checkAccount, check)
}

/** The member's rights are read again too: they may have changed while GitHub was asked. */
export async function finishCheck(ctx: MutationCtx, connect: Connect, checked: Infer<typeof vChecked>): Promise<void> {
  const member = await getMember(ctx, connect.memberId)
  if (member.removedAt !== undefined) return
  if ('refused' in checked) return offerAgain(ctx, connect, checked.refused)
  const refusal = refusalFor(checked.offer, await isAdmin(ctx, member))
  if (refusal) return offerAgain(ctx, connect, WHY[refusal])
  if ((await accountsOf(ctx, member.teamId)).length >= MAX_ACCOUNTS) {
    return offerAgain(ctx, connect, `A team can connect at most ${MAX_ACCOUNTS} accounts.`)
  }
  const { claimed, refusal: _none, refused, ...installation } = checked.offer
  await addAccount(ctx, member, installation)
  const forgotten = { userToken: undefined, checkStaleAt: undefined, accounts: [] }
  await ctx.db.patch(connect._id, { status: 'connected', connectedLogin: installation.login, ...forgotten })
}

/** Organizations that they connected stay. */
export async function leaveGitHub(ctx: MutationCtx, member: Member): Promise<void> {
  for (const connect of await connectsOf(ctx, member)) await ctx.db.delete(connect._id)
  for (const { _id, type, connectedById } of await accountsOf(ctx, member.teamId)) {
    if (type === 'User' && connectedById === member._id) await removeAccount(ctx, _id)
  }
}

async function requireReturned(ctx: QueryCtx, member: Member, connectId: Id<'githubConnects'>) {
  const connect = await findOwnConnect(ctx, member, connectId)
  if (!connect?.userToken || connect.expiresAt <= Date.now()) refuse('conflict', EXPIRED)
  return { ...connect, userToken: connect.userToken }
}

async function offerAgain(ctx: MutationCtx, connect: Connect, refused: string): Promise<void> {
  const accounts = connect.accounts.map((one) => (one.installationId === connect.checkedId ? { ...one, refused } : one))
  await ctx.db.patch(connect._id, { status: 'choosing', checkStaleAt: undefined, accounts })
}

function refusalFor({ refusal, type }: Offer, memberIsAdmin: boolean): Offer['refusal'] {
  return refusal ?? (type === 'Organization' && !memberIsAdmin ? 'admin' : undefined)
}

function connectsOf(ctx: QueryCtx, member: Member): Promise<Connect[]> {
  return ctx.db
    .query('githubConnects')
    .withIndex('by_member', (q) => q.eq('memberId', member._id))
    .take(MAX_CONNECTS)
}
