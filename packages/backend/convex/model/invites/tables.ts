import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { vAsker } from '../agents/tables'
import { role } from '../members/tables'

export const mailKind = v.union(v.literal('invite'), v.literal('reminder'))

const emailState = v.object({
  kind: mailKind,
  status: v.union(v.literal('sending'), v.literal('sent'), v.literal('failed'), v.literal('skipped')),
  at: v.number(),
  error: v.optional(v.string()),
})

export type EmailState = Infer<typeof emailState>

export const invitesTables = {
  invites: defineTable({
    teamId: v.id('teams'),
    email: v.string(),
    role,
    invitedBy: v.id('members'),
    invitedAt: v.number(),
    /** Who made its present link. */
    issuedBy: v.optional(vAsker),
    expiresAt: v.number(),
    // Kept readable because admins can ask for the link again. It works only for the invited address.
    token: v.string(),
    sendEmail: v.boolean(),
    emailState: v.optional(emailState),
    acceptedAt: v.optional(v.number()),
    revokedAt: v.optional(v.number()),
  })
    .index('by_team_email', ['teamId', 'email', 'acceptedAt', 'revokedAt'])
    .index('by_team_waiting', ['teamId', 'acceptedAt', 'revokedAt'])
    .index('by_token', ['token']),
  /** Of the last day, for the limits on them. */
  inviteMails: defineTable({ teamId: v.id('teams'), email: v.string(), sentAt: v.number() })
    .index('by_email', ['email', 'sentAt'])
    .index('by_team', ['teamId', 'sentAt']),
}
