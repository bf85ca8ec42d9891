import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'

type NewTerminal = Pick<
  Doc<'terminals'>,
  | 'status'
  | 'localRef'
  | 'title'
  | 'cwd'
  | 'startedBy'
  | 'access'
  | 'loweredFrom'
  | 'usesSlot'
  | 'profileId'
  | 'inVud'
  | 'tabRef'
  | 'firstPrompt'
>

export async function addTerminal(
  ctx: MutationCtx,
  run: Doc<'runs'>,
  machine: Doc<'machines'>,
  fields: NewTerminal,
): Promise<Doc<'terminals'>> {
  const terminalId = await ctx.db.insert('terminals', {
    ...fields,
    teamId: machine.teamId,
    machineId: machine._id,
    runId: run._id,
    taskChannelId: run.taskChannelId,
    tool: run.harness,
    driver: run.driver,
    startedAt: run.startedAt,
  })
  await ctx.db.insert('terminalScreens', { terminalId, outputStep: 0 })
  await ctx.db.insert('terminalHeads', { terminalId, outputSeq: 0, bridgeSeq: 0, firstSeq: 1, bytes: 0 })
  await changeRun(ctx, run, { terminalId })
  return getRow(ctx, terminalId)
}
