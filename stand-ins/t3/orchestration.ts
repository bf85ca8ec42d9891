import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { Repository } from './repository'
import { type Json, Thread } from './thread'

const SNAPSHOT_ITEMS = 200
const HISTORY_ITEMS = 50

type Send = (value: Json) => void

const provider = (instanceId: string, more: Json) => ({
  ...{ instanceId, driver: instanceId, enabled: true, installed: true, status: 'ready' },
  models: [{ slug: 'old', isLegacy: true }, { slug: 'new' }],
  ...more,
})

/** Projects and threads, and the calls that read and change them. */
export class Orchestration {
  readonly config = {
    environment: { environmentId: 'environment-1', capabilities: { threadStop: true } },
    providers: [
      provider('claudeAgent', {}),
      provider('codex', { supportedRuntimeModes: ['approval-required', 'full-access'] }),
      provider('cursor', { enabled: false, status: 'disabled' }),
    ],
  }
  readonly projects: Json[] = []
  readonly threads = new Map<string, Thread>()
  readonly uploads = new Map<string, Buffer | undefined>()
  private readonly repositories = new Map<string, Repository>()
  private readonly shell = new EventEmitter().setMaxListeners(0)
  private readonly commandIds = new Set<string>()

  addProject(workspaceRoot: string, canonicalKey?: string): Json {
    const project = {
      id: randomUUID(),
      title: '',
      workspaceRoot,
      repositoryIdentity: canonicalKey ? { canonicalKey } : null,
    }
    this.projects.push(project)
    this.repositories.set(project.id, new Repository(workspaceRoot))
    this.shell.emit('value', { kind: 'project.updated', project })
    return project
  }

  /** As the person makes one in T3 Code. Of the providers, only Claude's takes a message in the middle of a turn. */
  addThread(title: string, fields: Json = {}): Thread {
    const usual = { id: randomUUID(), projectId: this.projects[0]?.id, providerInstanceId: 'claudeAgent' }
    const record = { ...usual, title, runtimeMode: 'approval-required', ...fields }
    const repository = this.repositories.get(record.projectId)
    if (!repository) throw new Error('Project not found.')
    const thread = new Thread(record, repository, record.providerInstanceId === 'claudeAgent')
    this.threads.set(thread.id, thread)
    thread.on('change', () => {
      const removal = { kind: 'thread.removed', threadId: thread.id }
      this.shell.emit('value', isGone(thread) ? removal : { kind: 'thread.updated', thread: thread.record })
    })
    thread.change({})
    return thread
  }

  thread(threadId: string): Thread {
    const thread = this.threads.get(threadId)
    if (!thread) throw new Error('Thread not found.')
    return thread
  }

  answer(tag: string, payload: Json): unknown {
    switch (tag) {
      case 'server.getConfig':
        return this.config
      case 'orchestration.getThreadProjection':
        return this.thread(payload.threadId).projection()
      case 'orchestration.getTurnDiff': {
        const { repository, trees } = this.thread(payload.threadId)
        const [from, to] = [trees[payload.fromTurnCount], trees[payload.toTurnCount]]
        if (!from || !to) throw new Error('That turn has no checkpoint.')
        return { diff: repository.diff(from, to) }
      }
      case 'attachments.createUploadUrl': {
        const attachmentId = randomUUID()
        this.uploads.set(attachmentId, undefined)
        return { attachmentId, relativeUrl: `uploads/${attachmentId}` }
      }
      case 'orchestration.launchThread':
      case 'orchestration.dispatchCommand':
        if (!this.commandIds.has(payload.commandId)) this.carryOut(payload)
        this.commandIds.add(payload.commandId)
        return {}
      default:
        throw new Error(`There is no ${tag}.`)
    }
  }

  /** Gives the stream's end; nothing for a call that is no stream. */
  subscribe(tag: string, payload: Json, send: Send): (() => void) | undefined {
    if (tag === 'orchestration.subscribeShell') {
      const threads = [...this.threads.values()].filter((thread) => !isGone(thread)).map(({ record }) => record)
      send({ kind: 'snapshot', snapshot: { projects: this.projects, threads } })
      this.shell.on('value', send)
      return () => this.shell.off('value', send)
    }
    if (tag !== 'orchestration.subscribeThread') return undefined
    const thread = this.thread(payload.threadId)
    const projection = { ...thread.projection(), turnItems: thread.items.slice(-SNAPSHOT_ITEMS) }
    send({ kind: 'snapshot', projection, snapshotSequence: 1, hasMoreHistory: thread.items.length > SNAPSHOT_ITEMS })
    const pass = (event: Json) => send({ kind: 'event', event })
    thread.on('event', pass)
    return () => thread.off('event', pass)
  }

  history(threadId: string, cursor: string): Json {
    const { items } = this.thread(threadId)
    const { si: itemId } = JSON.parse(Buffer.from(cursor, 'base64url').toString())
    const end = Math.max(
      0,
      items.findIndex(({ id }) => id === itemId),
    )
    const page = items.slice(Math.max(0, end - HISTORY_ITEMS), end)
    return { items: page.map((item) => ({ visibility: 'local', item })), hasMoreHistory: end > HISTORY_ITEMS }
  }

  private carryOut({ type, threadId, ...command }: Json): void {
    if (!type) {
      const { title, projectId, modelSelection, runtimeMode, initialMessage } = command
      const fields = {
        id: threadId,
        projectId,
        runtimeMode,
        modelSelection,
        providerInstanceId: modelSelection.instanceId,
      }
      const launched = this.addThread(title, fields)
      if (initialMessage) launched.say(initialMessage.text)
      return
    }
    const thread = this.thread(threadId)
    if (type === 'message.dispatch') thread.say(command.text, command)
    else if (type === 'thread.runtime-mode.set') thread.change({ runtimeMode: command.runtimeMode })
    else if (type === 'thread.stop' || type === 'run.interrupt') thread.interrupt()
    else if (type !== 'runtime-request.respond') throw new Error(`There is no ${type}.`)
    else thread.respond(command.requestId, { decision: command.decision, answers: command.answers })
  }
}

function isGone({ record }: Thread): boolean {
  return Boolean(record.archivedAt || record.deletedAt)
}
