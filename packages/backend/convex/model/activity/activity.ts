import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'

export type Action =
  | `task.${'created' | 'settled' | 'queued' | 'unqueued' | 'queue_started' | 'run_kept'}`
  | 'team.setting_changed'
  | `member.${'joined' | 'removed' | 'role_changed'}`
  | `invite.${'created' | 'revoked'}`
  | `agent.${'added' | 'key_created' | 'key_revoked' | `${'webhook' | 'endpoint'}_${'set' | 'removed'}`}`
  | 'channel.created'
  | `run.${'started' | 'stopped'}`
  | `machine.${'linked' | 'unlinked'}`
  | 'file.deleted'

/** The whole team reads these entries: log nothing about a private task, run or conversation. */
export async function logActivity(ctx: MutationCtx, actor: Doc<'members'>, action: Action, target?: string) {
  await ctx.db.insert('activity', {
    teamId: actor.teamId,
    at: Date.now(),
    actorId: actor._id,
    accountableId: actor.addedBy,
    action,
    target,
  })
}
