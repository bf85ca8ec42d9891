import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { addVoice } from '../members/joining'
import { getRow } from '../rows'

/**
 * What is shared from a team's machine itself can be anyone's who has a shell there. So it speaks as the machine: a
 * member without rights, whom no list shows. Nothing for a personal machine, which speaks as its person.
 */
export async function voiceOf(
  ctx: MutationCtx,
  { _id: machineId }: Doc<'machines'>,
): Promise<Id<'members'> | undefined> {
  const { ownerId, voice, teamId, name } = await getRow(ctx, machineId)
  if (ownerId || voice) return voice
  const added = await addVoice(ctx, { teamId, name, machineId })
  await ctx.db.patch(machineId, { voice: added })
  return added
}
