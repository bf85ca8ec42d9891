import { segment } from '../sides/board'
import type { BoardMessage } from '../sides/boardRecords'
import type { TaskRun } from './taskRun'

export type BoardTask = BoardMessage & { id: string }

/** The board task that was made for a room task, found by its client id. */
export async function probePostedBoardTask(tasks: TaskRun, varloTaskId: string): Promise<BoardTask | undefined> {
  const clientId = tasks.clientIdOf(varloTaskId)
  const answer = await tasks.run.board.get(`/posts/${segment(clientId)}`)
  if (answer.isNotOffered) return undefined
  if (!answer.isOk) throw answer.failure(`GET /posts/${clientId}`)
  const body = answer.body()
  const id = body.message?.id ?? body.id
  return id ? { ...body.message, id } : undefined
}

/** For a board task that may be gone. */
export async function probeLiveBoardTask(tasks: TaskRun, id: string): Promise<BoardTask | undefined> {
  const post = await readPost(tasks, id, { mayBeGone: true })
  return post?.task && post
}

/** For a board task that has to exist. Why it can't be had is reported. */
export async function fetchBoardTaskLive(tasks: TaskRun, id: string): Promise<BoardTask | undefined> {
  const post = await readPost(tasks, id, { mayBeGone: false })
  if (post && !post.task) tasks.run.report(new Error(`Vercel Board prerequisite #${id} is missing task metadata`))
  return post?.task && post
}

async function readPost({ run }: TaskRun, id: string, { mayBeGone }: { mayBeGone: boolean }) {
  const answer = await run.board.get(`/messages/${segment(id)}?limit=1`)
  if (answer.isOk) return { ...answer.body().message, id }
  const failure = answer.failure(`GET /messages/${id}`)
  if (!answer.isPermanent) throw failure
  if (!mayBeGone || answer.status !== 404) run.report(failure)
  return undefined
}
