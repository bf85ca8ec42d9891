import { v } from 'convex/values'
import { internalMutation } from './_generated/server'
import { accountMutation, accountQuery, openMutation, refuse } from './model/functions'
import { findPerson, recordPerson } from './model/people/people'
import { endSignIn, lastUseOf, makeSignIn } from './model/people/signIns'
import { teamsOf } from './model/teams/teams'

const MAX_LISTED_SIGN_INS = 200

export const ensure = openMutation({
  args: {},
  handler: async (ctx) => {
    const identity = (await ctx.auth.getUserIdentity()) ?? refuse('unauthenticated', 'Sign in first.')
    const { tokenIdentifier, name, email, emailVerified, pictureUrl } = identity
    await recordPerson(ctx, { authId: tokenIdentifier, name, email, emailVerified, avatarUrl: pictureUrl })
  },
})

export const me = accountQuery({
  description: 'Who you are signed in as, and your teams.',
  args: {},
  handler: async (ctx) => {
    const signIn = ctx.credential.kind === 'signIn' ? ctx.credential.signIn : undefined
    const teams = await teamsOf(ctx, ctx.person._id)
    return {
      name: ctx.person.name,
      email: ctx.person.email,
      signIn: signIn && { name: signIn.name, expiresAt: signIn.expiresAt },
      teams: teams.map(({ teamId, name, role }) => ({ teamId, name, role })),
    }
  },
})

export const signIns = accountQuery({
  description: 'Your command-line sign-ins that still work, newest first.',
  args: {},
  handler: async (ctx) => {
    const rows = await ctx.db
      .query('signIns')
      .withIndex('by_person_revokedAt', (q) => q.eq('personId', ctx.person._id).eq('revokedAt', undefined))
      .order('desc')
      .take(MAX_LISTED_SIGN_INS)
    return Promise.all(
      rows.map(async ({ _id: signInId, name, prefix, createdAt, expiresAt }) => {
        const use = await lastUseOf(ctx, signInId)
        return { signInId, name, prefix, createdAt, lastUsedAt: use?.lastUsedAt, expiresAt }
      }),
    )
  },
})

export const revokeSignIn = accountMutation({
  description: 'End one of your command-line sign-ins, and the runs that joined with it.',
  args: { signInId: v.optional(v.id('signIns')) },
  help: { signInId: 'A sign-in id. Without it, the sign-in that makes this call.' },
  handler: async (ctx, args) => {
    const ownId = ctx.credential.kind === 'signIn' ? ctx.credential.signIn._id : undefined
    const signIn = await ctx.db.get(args.signInId ?? ownId ?? refuse('invalid', 'Pass signInId: the sign-in to end.'))
    if (signIn?.personId !== ctx.person._id) refuse('not_found', "There's no such sign-in.")
    return { endedRuns: await endSignIn(ctx, signIn) }
  },
})

/** For the room host, which has already checked the owner key. */
export const issueSignIn = internalMutation({
  args: { authId: v.string(), name: v.optional(v.string()), email: v.string(), signInName: v.string() },
  handler: async (ctx, { signInName, ...account }) => {
    const known = await findPerson(ctx, account.authId)
    return makeSignIn(ctx, known?._id ?? (await recordPerson(ctx, { ...account, emailVerified: true })), signInName)
  },
})

export const expireSignIn = internalMutation({
  args: { signInId: v.id('signIns') },
  handler: async (ctx, { signInId }) => {
    const signIn = await ctx.db.get(signInId)
    if (signIn) await endSignIn(ctx, signIn)
  },
})
