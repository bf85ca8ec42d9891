import { createHmac } from 'node:crypto'
import { type BoardAnswer, segment } from '../sides/board'
import { probeLiveBoardTask } from './probes'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'

const RESULT = 'Closed in Varlo Roda'

/** Claims and completes a board task, so that its dependents there become ready. False when the board won't have it. */
export async function completeBoardTaskOnZozuClose(
  tasks: TaskRun,
  mapping: Mapping,
  mayRetry = true,
): Promise<boolean> {
  const id = mapping.boardTaskId
  const post = (step: string, body: object) => tasks.run.board.post(`/tasks/${segment(id)}/${step}`, body)
  const liveState = async () => (await probeLiveBoardTask(tasks, id))?.task?.state
  const sentToken = boardCloseClaimToken(tasks, mapping)

  const claimed = await post('claim', { token: sentToken })
  if (claimed.status === 409) return (await liveState()) === 'completed'
  if (isRefusal(claimed, `POST /tasks/${id}/claim`)) return false
  const body = claimed.body()
  const epoch = body.claim?.epoch ?? body.epoch ?? 0
  const token = body.claim?.token ?? body.token ?? sentToken
  if (!Number.isInteger(epoch) || epoch < 1 || !token) return false
  tasks.memory.recordSelfClaimEpoch(id, epoch)

  const completed = await post('complete', { epoch, token, result: RESULT })
  if (completed.status === 409) {
    const state = await liveState()
    return state === 'ready' && mayRetry ? completeBoardTaskOnZozuClose(tasks, mapping, false) : state === 'completed'
  }
  if (!isRefusal(completed, `POST /tasks/${id}/complete`)) return true
  await post('release', { epoch, token }).catch(() => {})
  return false
}

/** The same in every run, so that a claim whose answer was lost can be taken up again, and known to nobody else. */
function boardCloseClaimToken({ run, memory }: TaskRun, { boardTaskId, varloTaskId }: Mapping): string {
  const pair = [run.board.base, run.board.channel, run.options.projectId ?? '', boardTaskId, varloTaskId]
  return createHmac('sha256', Buffer.from(memory.claimKey, 'base64url')).update(pair.join('\0')).digest('base64url')
}

/** A failure that may pass is thrown. */
function isRefusal(answer: BoardAnswer, request: string): boolean {
  if (answer.isOk) return false
  if (answer.isPermanent || answer.status === 501) return true
  throw answer.failure(request)
}
