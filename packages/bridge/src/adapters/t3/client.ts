import type { T3Catalog } from '@varlo/protocol/t3Sharing'
import type { BridgeEvents, T3Selection, ThreadControl, ThreadReport } from '../threadTypes'
import { answerApproval, answerQuestion } from './answers'
import { T3Connection } from './connection'
import { Follows } from './follows'
import { readDiff, readHistory } from './history'
import { launchThread } from './launch'
import { deliverMessages, sendMessage } from './messages'
import type { T3Settings } from './options'
import { RunStates } from './runStates'
import { ThreadScope } from './scope'
import { interruptTurn, setThreadMode, stopThread } from './steering'
import type { T3Session } from './t3client'
import { Turns } from './turns'

/** What each of the adapter's three ways of running is given. */
export type T3Start = {
  settings: T3Settings
  report: ThreadReport
  events: BridgeEvents
  launched: Map<string, string>
  selection(): T3Selection
}

export interface T3Mode<Control extends ThreadControl = ThreadControl> {
  threads: Control
  catalog(): T3Catalog
  /** The selection has changed. */
  reconcile(): void
  close(): void
}

export type T3Client = T3Start & {
  connection: T3Connection
  scope: ThreadScope
  states: RunStates
  follows: Follows
  turns: Turns
}

/** The usual way: a client of T3 Code's server. */
export function startClient(session: T3Session, start: T3Start): T3Mode<Required<ThreadControl>> {
  const { settings, report, events } = start
  const connection: T3Connection = new T3Connection(session, settings, events, {
    onConfig: reconcile,
    onOpen: () => follows.subscribeAll(),
    onShell(value) {
      states.onShell(value)
      turns.look()
    },
    onLost: () => states.lost(),
  })
  const scope = new ThreadScope(start.launched)
  const states = new RunStates(connection, scope, report, events)
  const follows = new Follows(connection, scope, settings.threadFlushMs)
  const turns = new Turns(connection, states.environment)
  const client = { ...start, connection, scope, states, follows, turns }

  function reconcile(): void {
    const { withdrawn, admitted } = scope.apply(start.selection(), connection.environmentId)
    for (const threadId of withdrawn) {
      follows.pause(threadId)
      states.withdraw(threadId)
    }
    for (const threadId of admitted) {
      const thread = connection.synced && states.environment.threads.get(threadId)
      if (thread) states.refresh(thread)
      follows.resume(threadId)
    }
  }

  reconcile()
  void connection.connect()
  return {
    threads: controlOf(client),
    reconcile,
    catalog() {
      const { synced, refusedSince, environmentId } = connection
      if (synced) return { state: 'ready', environmentId, threads: states.environment.rows(scope) }
      return { state: refusedSince === undefined ? 'connecting' : 'needs_pairing', environmentId, threads: [] }
    },
    close() {
      follows.close()
      connection.close()
      turns.look()
    },
  }
}

function controlOf(client: T3Client): Required<ThreadControl> {
  const { scope, follows, turns } = client
  return {
    shares: (ref) => scope.allows(scope.threadId(ref)),
    start: (request, bind) => launchThread(client, request, bind),
    stop: (ref, requestId) => stopThread(client, ref, requestId),
    answer: (ref, promptId, answer, requestId) => answerApproval(client, ref, { promptId, answer, requestId }),
    answerQuestion: (ref, promptId, answers) => answerQuestion(client, ref, promptId, answers),
    send: (ref, message) => sendMessage(client, ref, message),
    turnEnd: (ref) => turns.end(scope.threadId(ref)),
    deliver: (ref, delivery) => deliverMessages(client, ref, delivery),
    setMode: (ref, mode) => setThreadMode(client, ref, mode),
    interrupt: (ref) => interruptTurn(client, ref),
    watch: (ref, send) => follows.watch(ref, send),
    unwatch: (ref) => follows.unwatch(ref),
    history: (ref, beforeItemId) => readHistory(client, ref, beforeItemId),
    diff: (ref, turn) => readDiff(client, ref, turn),
  }
}
