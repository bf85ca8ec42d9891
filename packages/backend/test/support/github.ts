import type { Id } from '../../convex/_generated/dataModel'
import { getRow } from '../../convex/model/rows'
import type { Room } from './rooms'

/** An account of this member, and a connect of theirs that waits for a choice, without any GitHub. */
export function seedGitHub(room: Room, memberId: Id<'members'>) {
  return room.run(async (ctx) => {
    const { teamId } = await getRow(ctx, memberId)
    const installed = {
      installationId: 1,
      login: 'ana',
      type: 'User',
      avatarUrl: '',
      repositorySelection: 'all',
      suspended: false,
    } as const
    const account = { ...installed, teamId, connectedById: memberId, repoCount: 0, syncState: 'idle' } as const
    const connect = {
      teamId,
      memberId,
      expiresAt: Number.MAX_SAFE_INTEGER,
      userToken: 'sealed',
      status: 'choosing',
    } as const
    return {
      githubAccounts: await ctx.db.insert('githubAccounts', account),
      githubConnects: await ctx.db.insert('githubConnects', {
        ...connect,
        accounts: [{ ...installed, claimed: true }],
      }),
    }
  })
}
