import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../call/refuse'
import { named } from '../members/memberRefs'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { mayAnswerRun } from '../runs/rights'

// A terminal's bridge confirms no answer. If the run still waits after this long, the answer counts as lost.
const DELIVERY_MS = 15_000

export async function answerApproval(
  ctx: MutationCtx,
  member: Doc<'members'>,
  run: Doc<'runs'>,
  { answer, promptId }: { answer: 'allow' | 'deny'; promptId: string },
): Promise<void> {
  const { prompt, lastAnswer, stateChangedAt, terminalId, machineId, driver } = run
  if (!(await mayAnswerRun(ctx, member, run))) {
    refuse(
      'forbidden',
      'Only whoever is in control of this run, answers for it or owns its task, or an admin can answer.',
    )
  }
  // An empty id matches nothing, or a command that nobody read could be allowed.
  if (prompt?.kind !== 'approval' || !promptId || prompt.promptId !== promptId || !terminalId || !machineId) {
    refuse('conflict', 'That approval has changed.')
  }
  if (lastAnswer && lastAnswer.at >= stateChangedAt && Date.now() < lastAnswer.at + DELIVERY_MS) {
    refuse('conflict', 'This approval was already answered.')
  }
  const machine = await getRow(ctx, machineId)
  // Queued, it might allow the command hours later.
  if (!machine.online) refuse('conflict', `${machine.name} is offline, so an answer can't reach it.`)
  if (!driver) refuse('conflict', 'Nobody is in control of this terminal. Take control, then answer.')

  // A wait's time can lie a moment ahead of the clock, and an earlier answer would belong to the wait before.
  const at = Math.max(Date.now(), stateChangedAt)
  await changeRun(ctx, run, { lastAnswer: { at, by: member._id, answer, action: prompt.action } })
  // The bridge takes an answer from the driver alone, whoever pressed.
  const from = named(await getMember(ctx, driver))
  const source = { kind: 'terminal', terminalId } as const
  await queueToBridge(ctx, machine, { type: 'answer_prompt', source, from, promptId, answer })
}
