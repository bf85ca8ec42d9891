/*
 * Declares the table of saved logins and the validator for how long they are kept, which the
 * choice for a new browser shares.
 */
import { oneOf } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { KEEP_CHOICES } from '../../lib/sharedBrowsers'

export const vKeep = oneOf(...KEEP_CHOICES)

/**
 * Both indexes end in forgottenAt, where unset sorts first: readers find kept rows by equality, or
 * get them ahead of forgotten ones.
 */
export const savedLoginsTables = {
  // The sign-ins themselves lie at the browser service.
  savedLogins: defineTable({
    teamId: v.id('teams'),
    channelId: v.id('channels'),
    name: v.string(),
    /** The service's name for them. It never leaves the room. */
    profileRef: v.optional(v.string()),
    keep: vKeep,
    expiresAt: v.optional(v.number()),
    savedBy: v.id('members'),
    lastUsedAt: v.optional(v.number()),
    usedBy: v.optional(v.id('browsers')),
    forgottenAt: v.optional(v.number()),
    forgottenBy: v.optional(v.id('members')),
    forgetReason: v.optional(oneOf('forgotten', 'expired')),
    wiped: v.boolean(),
  })
    .index('by_channel_forgotten', ['channelId', 'forgottenAt'])
    .index('by_saver_forgotten', ['savedBy', 'forgottenAt']),
}
