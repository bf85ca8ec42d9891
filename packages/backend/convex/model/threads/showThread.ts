import type { Access, RuntimeMode } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { type MemberRef, memberReader } from '../members/memberRefs'
import { mayAnswerRun } from '../runs/rights'
import { openViewer } from '../runs/viewer'
import { watchersOf } from '../surfaces/watching'
import { type PendingMessage, pendingMessagesOf } from './messages'
import { firstPrompt } from './starts'
import { bridgeTakes, isOpen, type Thread } from './threads'

export interface AgentThread {
  runId: Id<'runs'>
  driver?: MemberRef
  startedBy: MemberRef
  open: boolean
  access: Access
  loweredFrom?: Access
  /** Absent once the machine is unlinked. */
  machine?: { name: string; passesWheel: boolean; mostOpenAccess: Access; mostPermissiveMode: RuntimeMode }
  watching: MemberRef[]
  runtimeMode: RuntimeMode
  runtimeModes?: RuntimeMode[]
  runtimeModeSetBy?: MemberRef
  runtimeModeSetAt?: number
  runtimeModeLoweredFrom?: RuntimeMode
  runtimeModePending?: RuntimeMode
  runtimeModeOverCap?: boolean
  changesMode: boolean
  takesMessages: boolean
  takesFiles: boolean
  takesAnswers: boolean
  showsConversation: boolean
  /** Whether the viewer may answer what it waits on. */
  answersApprovals: boolean
  /** What the viewer wrote into it and hasn't arrived. */
  pendingMessages?: PendingMessage[]
  /** T3 Code has items before the earliest that the room has. */
  older: boolean
  /** Of a thread whose run failed before it started. */
  firstPrompt?: string
  history?: Omit<NonNullable<Doc<'threads'>['history']>, 'requestId'>
}

export async function showThread(ctx: QueryCtx, viewer: Doc<'members'>, thread: Thread): Promise<AgentThread> {
  const { run, runId, machine, access, loweredFrom, older, history } = thread
  const { name, mostOpenAccess, mostPermissiveMode } = machine
  const memberRef = memberReader(ctx)
  const pendingMessages = await pendingMessagesOf(ctx, viewer, thread)
  const passesWheel = bridgeTakes(thread, 'thread_driver')
  return {
    runId,
    driver: run.driver && (await memberRef(run.driver)),
    startedBy: await memberRef(run.startedBy ?? machine.linkedBy),
    open: isOpen(thread),
    access,
    loweredFrom,
    machine: machine.unlinkedAt === undefined ? { name, passesWheel, mostOpenAccess, mostPermissiveMode } : undefined,
    watching: await Promise.all((await watchersOf(ctx, runId)).map(({ memberId }) => memberRef(memberId))),
    runtimeMode: thread.mode,
    runtimeModes: thread.modes,
    runtimeModeSetBy: thread.modeSetBy && (await memberRef(thread.modeSetBy)),
    runtimeModeSetAt: thread.modeSetAt,
    runtimeModeLoweredFrom: thread.modeLoweredFrom,
    runtimeModePending: thread.modePending?.mode,
    runtimeModeOverCap: thread.modeOverCap,
    changesMode: bridgeTakes(thread, 'thread_modes'),
    takesMessages: bridgeTakes(thread, 'thread_messages'),
    takesFiles: bridgeTakes(thread, 'thread_attachments'),
    takesAnswers: bridgeTakes(thread, 'thread_questions'),
    showsConversation: bridgeTakes(thread, 'thread_view'),
    answersApprovals: await mayAnswerRun(openViewer(ctx, viewer), run),
    pendingMessages: pendingMessages.length > 0 ? pendingMessages : undefined,
    older,
    firstPrompt: thread.starting && run.state === 'failed' ? await firstPrompt(ctx, thread) : undefined,
    history: history && { status: history.status, at: history.at, error: history.error },
  }
}
