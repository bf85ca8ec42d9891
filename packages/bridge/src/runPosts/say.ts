import { refusalReason } from '@varlo/protocol'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import type { RoomLink, RunPost, RunRef } from '../link/convexLink'
import type { Outbox } from '../link/outbox'
import { LocalRequestError } from '../local/localErrors'
import type { RunKeys } from '../runMessages/runKeys'
import type { SharingState } from '../sharing/sharingState'
import type { BridgeTerminal } from '../terminals/terminal'
import { type RunFile, runSayFiles } from './runFiles'
import type { UnansweredPosts } from './unansweredPosts'
import { uploadRunFiles } from './uploads'

const REFUSALS = {
  notShared: "This terminal isn't shared with the room, so it can't post as a run.",
  unknownKey:
    "That isn't a run key this bridge holds: newer messages replaced it, its thread closed, or the bridge restarted since. Use the key from the newest message this run got; a new one comes with the next.",
  expiredKey:
    "That run key expired: it works while its thread's turn runs and for an hour after, for 12 hours at most. A new one comes with the next message this run gets.",
  otherThread:
    "That run key belongs to another thread's run (T3CODE_THREAD_ID names this one). Use the key from a message this thread got.",
  noPosts: 'This room is too old to take messages from runs. Its backend needs an update first.',
  noThreadPosts: 'This room is too old to take messages from runs in threads. Its backend needs an update first.',
  noFiles:
    'This room is too old to take files from runs. Its backend needs an update first; send the text alone meanwhile.',
  notTaken: "The room didn't take the message. Try again.",
  unreachable: "The room can't be reached, so nothing was posted. Send it again later.",
  unanswered:
    "The room doesn't answer. It gets the message as soon as it does, and sending it again meanwhile won't post it twice.",
}

// An agent that waits longer kills the command and tries again.
const ANSWER_WAIT_MS = 10_000

type PostNeeds = {
  link: Pick<RoomLink, 'say' | 'attachUrl' | 'isReachable'>
  posts: UnansweredPosts
  outbox: Outbox
  sharing: SharingState
  runKeys: RunKeys
  asTerminal(request: Record<string, unknown>): BridgeTerminal | undefined
}

/** Posts as the run that the request proves, with all its files or not at all. The run never holds a room credential. */
export async function say(needs: PostNeeds, request: Record<string, unknown>, signal: AbortSignal): Promise<unknown> {
  const files = runSayFiles(request.files)
  const run = request.key === undefined ? terminalRun(needs, request) : threadRun(needs, request)
  const post: RunPost = needs.runKeys.hideIn({
    ...run,
    text: String(request.text ?? ''),
    ...(typeof request.in === 'string' && { in: request.in }),
    ...(typeof request.replyTo === 'string' && { replyTo: request.replyTo }),
  })
  const { link, posts } = needs
  const key = JSON.stringify([post, files])
  if (!(await link.isReachable())) refuse(posts.has(key) ? 'unanswered' : 'unreachable')
  try {
    if (files.length > 0 && !posts.has(key)) post.attachments = await attach(needs, run, files, signal)
    return await inTime(
      posts.once(key, () => link.say(post)),
      'unanswered',
    )
  } catch (cause) {
    if (cause instanceof LocalRequestError) throw cause
    throw new LocalRequestError(refusalReason(cause)?.message ?? REFUSALS.notTaken, { cause })
  }
}

function terminalRun(needs: PostNeeds, request: Record<string, unknown>): RunRef {
  const terminal = needs.asTerminal(request) ?? refuse('notShared')
  if (!needs.outbox.roomTakes('run_say')) refuse('noPosts')
  return { terminalRef: terminal.id }
}

function threadRun({ runKeys, sharing, outbox }: PostNeeds, { key, threadId }: Record<string, unknown>): RunRef {
  const holder = sharing.isOn ? runKeys.check(key) : 'unknown'
  if (holder === 'unknown') refuse('unknownKey')
  if (holder === 'expired') refuse('expiredKey')
  if (threadId && threadId !== holder.threadId) refuse('otherThread')
  if (!outbox.roomTakes('run_say') || !outbox.roomTakes('thread_run_messages')) refuse('noThreadPosts')
  return { threadRef: holder.threadId }
}

function attach({ outbox, link }: PostNeeds, run: RunRef, files: RunFile[], signal: AbortSignal) {
  if (!outbox.roomTakes('run_say_files')) refuse('noFiles')
  return uploadRunFiles(files, () => inTime(link.attachUrl(run), 'unreachable'), signal)
}

async function inTime<Answer>(answer: Promise<Answer>, otherwise: keyof typeof REFUSALS): Promise<Answer> {
  return (await waitAtMost(answer, ANSWER_WAIT_MS)) ? answer : refuse(otherwise)
}

function refuse(why: keyof typeof REFUSALS): never {
  throw new LocalRequestError(REFUSALS[why])
}
