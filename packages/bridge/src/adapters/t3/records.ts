/*
 * Declares, as data, the readers that turn T3 Code's untyped messages into typed records. Small
 * readers nest into larger ones, up to those for a shell message, a thread message and a history
 * page, and the types at the end are derived from them, so a field added to a reader appears in
 * its type too. Reading never throws: a wrongly typed field becomes undefined, a wrongly typed
 * plain list becomes empty, and an entry read by `withId` is dropped when it has no string id.
 */
import { anything, flag, list, number, optional, record, text, withId } from './readers'

// All that the bridge reads of T3 Code's orchestration protocol, version 2.

const readProvider = record({
  instanceId: text,
  driver: text,
  enabled: flag,
  installed: flag,
  status: text,
  availability: text,
  auth: record({ status: text }),
  models: list(record({ slug: text, isDefault: flag, isLegacy: flag })),
  supportedRuntimeModes: optional(list(text)),
})

/**
 * Nested records are always objects, even when the message lacks them. So
 * `config.environment.capabilities.threadStop` can be read without checks, and is undefined when
 * it wasn't sent.
 */
export const readConfig = record({
  providers: list(readProvider),
  environment: record({ environmentId: text, capabilities: record({ threadStop: flag }) }),
  shellThreadFamilies: anything,
  shellOlderSettled: anything,
})

const readProject = withId({
  title: text,
  workspaceRoot: text,
  repositoryIdentity: optional(record({ canonicalKey: text })),
  defaultModelSelection: record({ instanceId: text, model: text }),
})

/**
 * `anything` turns null into undefined, so a null `archivedAt` reads the same as a missing one. A
 * pending request without an id reads as no request at all.
 */
export const readThread = withId({
  title: text,
  projectId: text,
  providerInstanceId: text,
  runtimeMode: text,
  status: text,
  activityRunStatus: text,
  activeRunId: text,
  pendingRuntimeRequest: withId({ kind: text }),
  archivedAt: anything,
  deletedAt: anything,
  updatedAt: text,
  lineage: record({ relationshipToParent: text, sideChat: anything }),
})

/**
 * One flat shape serves every kind of shell message; fields that a kind doesn't carry are
 * undefined. `snapshot` and the identity roots are optional rather than empty, because `RunStates`
 * chooses its branch by whether they are there.
 */
export const readShellValue = record({
  kind: text,
  snapshot: optional(record({ projects: list(readProject), threads: list(readThread) })),
  resolvedRepositoryIdentityRoots: optional(list(text)),
  project: readProject,
  projectId: text,
  thread: readThread,
  threadId: text,
  location: text,
})

/**
 * Read without `withId`, so a question lacking its id stays in the list. `Prompts` can then see
 * the gap and leave the whole form to T3 Code, instead of showing a form with a question missing.
 */
const readQuestion = record({
  id: text,
  header: text,
  question: text,
  options: list(record({ label: text, description: text })),
  multiSelect: flag,
  allowCustomAnswer: flag,
})

/**
 * Holds the fields of all item types side by side, so `type` has to be checked before the others
 * mean much.
 */
export const readItem = withId({
  type: text,
  ordinal: number,
  runId: text,
  status: text,
  startedAt: text,
  updatedAt: text,
  attachments: list(record({ name: text, type: text, sizeBytes: number })),
  messageId: text,
  text,
  streaming: flag,
  inputIntent: text,
  markdown: text,
  steps: list(record({ text, status: text })),
  explanation: text,
  title: text,
  input: anything,
  output: anything,
  exitCode: number,
  outputIndicatesFailure: flag,
  pattern: text,
  patterns: list(text),
  results: list(record({ fileName: text, line: number, title: text, url: text })),
  toolName: text,
  prompt: text,
  result: text,
  progress: text,
  fileName: text,
  additions: number,
  deletions: number,
  diffStr: text,
  requestId: text,
  requestKind: text,
  reason: text,
  options: optional(list(record({ decision: text }))),
  questions: list(readQuestion),
  label: text,
  secretStatus: text,
  linkStatus: text,
  checkpointId: text,
  files: list(record({ path: text, additions: number, deletions: number })),
  message: text,
  failure: record({ message: text }),
  toModel: text,
  summary: text,
  detail: text,
})

export const readRun = withId({ status: text, activeAttemptId: text, providerThreadId: text })
export const readCheckpoint = withId({ appRunOrdinal: number })

export const readRequest = withId({
  kind: text,
  status: text,
  decision: text,
  answers: anything,
  responseCapability: record({ type: text }),
})

const readTurns = record({ supportsActiveSteering: flag, activeSteeringInterruptsTools: flag })

/** Rows of any other visibility belong to the thread that this one was forked from. */
const readOwnItems = list((value) => {
  // An entry whose item has no id gives undefined here too, and `list` filters it out.
  const { visibility, item } = record({ visibility: text, item: readItem })(value)
  return visibility === 'local' ? item : undefined
})

/**
 * `visibleTurnItems` is undefined when the field is absent and an empty list when no row is the
 * thread's own. `turnItems` can't tell absent from empty.
 */
export const readProjection = record({
  thread: record({ archivedAt: anything, deletedAt: anything }),
  turnItems: list(readItem),
  visibleTurnItems: optional(readOwnItems),
  runs: list(readRun),
  runtimeRequests: list(readRequest),
  checkpoints: list(readCheckpoint),
  providerTurns: list(record({ runAttemptId: text, status: text })),
  providerThreads: list(withId({ providerSessionId: text })),
  providerSessions: list(withId({ providerInstanceId: text, capabilities: record({ turns: optional(readTurns) }) })),
})

export const readThreadValue = record({
  kind: text,
  projection: optional(readProjection),
  snapshotSequence: number,
  hasMoreHistory: flag,
  event: record({ type: text, payload: anything }),
})

export const readHistoryPage = record({ items: readOwnItems, hasMoreHistory: flag })

/**
 * `withId` readers may return undefined; `NonNullable` takes that out, so the types describe a
 * record that was read successfully.
 */
type Of<Read extends (value: unknown) => unknown> = NonNullable<ReturnType<Read>>

export type T3Provider = Of<typeof readProvider>
export type T3Project = Of<typeof readProject>
export type T3Thread = Of<typeof readThread>
export type T3Question = Of<typeof readQuestion>
export type T3Item = Of<typeof readItem>
export type T3Request = Of<typeof readRequest>
export type T3Turns = Of<typeof readTurns>
export type T3Projection = Of<typeof readProjection>
