import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { dropWheelRequests, personDrivingOn, setDriver } from './control'
import { dropSuggestions } from './suggestions'
import { goingTerminalsIn } from './terminals'

/** The work of a member who leaves the team goes on, with nobody in control or with the machine's person. */
export async function leaveTerminals(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const terminal of await goingTerminalsIn(ctx, member.teamId)) {
    await dropWheelRequests(ctx, terminal._id, member._id)
    await dropSuggestions(ctx, terminal._id, member._id)
    if (terminal.driver !== member._id) continue
    await setDriver(ctx, terminal, await personDrivingOn(ctx, await getRow(ctx, terminal.machineId)))
  }
}
