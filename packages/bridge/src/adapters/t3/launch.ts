/*
 * Starts a run as a new T3 Code thread. It picks project, provider and model from what the
 * connection last reported, registers and binds a thread id made from the run's id, and only then
 * sends the launch. The launch counts as done when it is answered or when T3 Code's own state
 * shows the thread, whichever comes first. A failed choice or launch reaches the caller as a
 * ThreadStartError with a reason.
 */
import { ZOZU_THREAD_PREFIX } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { repoKey } from '@varlo/protocol/repoNames'
import { type ThreadStart, ThreadStartError, type ThreadStartReason } from '../threadTypes'
import type { T3Client } from './client'
import type { T3Project, T3Provider } from './records'
import { isT3Error, T3Error } from './t3client'
import { HARNESS_DRIVERS } from './threadRules'

const LAUNCH_TIMEOUT_MS = 60_000

export async function launchThread(client: T3Client, request: ThreadStart, bind: (threadId: string) => Promise<void>) {
  const { connection, scope, states, turns, settings } = client
  await connection.ready()
  const projects = [...states.environment.projects.values()]
  // Nobody knows them before the first snapshot. Connected anew, T3 Code still has those that it had.
  const isReady = connection.synced || (connection.rpc && projects.length > 0)
  if (!isReady) throw new ThreadStartError('t3_unavailable', connection.lastError)
  const project = chooseProject(projects, request, settings.project ?? process.cwd())
  const provider = chooseProvider(connection.config.providers, request.harness)
  const { instanceId, supportedRuntimeModes: modes } = provider
  const { runId, runtimeMode = 'approval-required' } = request
  // A provider that lists no modes isn't held to any.
  if (modes && !modes.includes(runtimeMode)) {
    const message = `T3 Code's ${instanceId} provider can't run in ${runtimeMode}. It takes ${modes.join(', ')}.`
    throw new ThreadStartError('mode_unsupported', message)
  }

  const threadId = ZOZU_THREAD_PREFIX + runId
  scope.addLaunch(runId, threadId)
  // Awaited before the launch goes out, so a failed binding sends nothing.
  await bind(threadId)
  const prompt = request.prompt?.trim() || undefined
  // The ids depend only on runId, so a repeat carries the same ones. A prompt of "Fix login" and a
  // second line gives the title "Fix login"; a blank prompt gives the fixed title and no first
  // message.
  const launch = {
    commandId: `varlo-room:start-thread:${runId}`,
    threadId,
    projectId: project.id,
    title: prompt?.split(/\r?\n/)[0]?.slice(0, 80) ?? 'Varlo Roda run',
    generateTitle: Boolean(prompt),
    modelSelection: { instanceId, model: chooseModel(project, provider) },
    runtimeMode,
    interactionMode: 'default',
    workspaceStrategy: { type: 'root' },
    initialMessage: prompt ? { text: prompt, attachments: [] } : undefined,
  }
  const isShown = () => turns.hasBegun(threadId, prompt !== undefined)
  // An earlier bridge launched it, and couldn't say so any more.
  if (isShown()) return
  const launched = () => untilLaunched(client, launch, { isShown, isWanted: request.wanted })
  try {
    // Only a prompt begins a turn, so a launch without one doesn't go through turns.begin.
    await (prompt ? turns.begin(threadId, launched) : launched())
  } catch (error) {
    throw new ThreadStartError(reasonOf(error), messageOf(error))
  }
}

/**
 * What T3 Code shows has started, whatever became of its answer. No answer is no refusal either: the same launch goes out
 * once more, and T3 Code takes it once.
 */
async function untilLaunched(
  { connection, turns }: T3Client,
  launch: object,
  { isShown, isWanted }: { isShown(): boolean; isWanted(): boolean },
): Promise<unknown> {
  // Lets the wait on turns end once the request has settled, even if the thread never shows.
  let isAnswered = false
  const ask = () => connection.require().request('orchestration.launchThread', launch, LAUNCH_TIMEOUT_MS)
  const answer = ask()
    .catch(async (error) => {
      // Any other error is passed on without a second try.
      if (!isT3Error(error, 't3_unavailable')) throw error
      // Its agent may be at work, so the run isn't given up as soon as one that never went out.
      await connection.ready(LAUNCH_TIMEOUT_MS)
      // During the wait for a connection the run may have been stopped, or the first launch may
      // have shown up.
      if (isWanted() && !isShown()) await ask()
    })
    .finally(() => {
      isAnswered = true
    })
  // The wait ends for either cause, so isShown is asked again: a shown thread succeeds without the
  // answer, otherwise the answer's own result or error counts.
  const shown = turns.until(() => isAnswered || isShown()).then(() => (isShown() ? undefined : answer))
  return Promise.race([answer, shown])
}

function chooseProject(projects: T3Project[], { cwd, repo }: ThreadStart, fallback: string): T3Project {
  // The longest root is the deepest of those that contain one path: for /a/b/c, /a/b wins over /a.
  const innermost = (fits: (project: T3Project) => boolean) =>
    projects.filter(fits).sort((a, b) => (b.workspaceRoot?.length ?? 0) - (a.workspaceRoot?.length ?? 0))[0]
  const hasRepo = ({ repositoryIdentity }: T3Project) =>
    repoKey(repositoryIdentity?.canonicalKey ?? '') === repoKey(repo ?? '')
  const none = (words: string): never => {
    throw new ThreadStartError('project_not_registered', `No T3 Code project ${words}. Add it with t3 project add.`)
  }
  // A given folder decides alone: if no project contains it, the repo isn't tried. The fallback
  // serves only requests with neither.
  if (cwd) return innermost((project) => contains(project, cwd)) ?? none(`contains ${cwd}`)
  if (repo) return innermost(hasRepo) ?? none(`has the repo ${repo}`)
  // The fallback may be a project's id or a folder, and the id is tried first.
  const named = projects.find(({ id }) => id === fallback)
  return named ?? innermost((project) => contains(project, fallback)) ?? none(`matches ${fallback}`)
}

function contains({ workspaceRoot }: T3Project, path: string): boolean {
  if (!workspaceRoot) return false
  // Without trailing separators /work/app/ equals /work/app, and the separator added below keeps
  // /work/app from containing /work/app2.
  const root = workspaceRoot.replace(/[/\\]+$/, '')
  return path === root || path.startsWith(`${root}/`) || path.startsWith(`${root}\\`)
}

function chooseProvider(providers: T3Provider[], harness: string): T3Provider {
  // A harness without listed drivers can still match a provider by its instanceId.
  const drivers = HARNESS_DRIVERS.get(harness) ?? []
  const candidates = providers.filter(
    ({ instanceId, driver = '' }) => instanceId === harness || drivers.includes(driver),
  )
  // Among several ready providers, the first in T3 Code's order is taken.
  const provider = candidates.find(isReady)
  if (provider) return provider
  if (candidates.length === 0) throw new ThreadStartError('harness_disabled', `T3 Code has no provider for ${harness}.`)
  const standings = candidates.map(standingOf).join('; ')
  throw new ThreadStartError('harness_disabled', `T3 Code's ${harness} provider isn't ready: ${standings}.`)
}

/**
 * A provider without models isn't ready either, so chooseModel has at least one to pick from.
 */
function isReady({ enabled, installed, status, availability, models }: T3Provider): boolean {
  const works = status !== 'error' && status !== 'disabled' && availability !== 'unavailable'
  return Boolean(enabled && installed && works && models.length > 0)
}

function standingOf({ instanceId, enabled, installed, status, auth }: T3Provider): string {
  const facts = [
    !enabled && 'disabled',
    !installed && 'not installed',
    `status ${status}`,
    auth.status && `auth ${auth.status}`,
  ]
  return `${instanceId} is ${facts.filter(Boolean).join(', ')}`
}

function chooseModel({ defaultModelSelection: chosen }: T3Project, { instanceId, models }: T3Provider) {
  // The project's default counts only if it belongs to the chosen provider. After it come the
  // provider's default, its first model that isn't legacy, and its first of all.
  if (chosen.instanceId === instanceId && chosen.model) return chosen.model
  return (models.find(({ isDefault }) => isDefault) ?? models.find(({ isLegacy }) => !isLegacy) ?? models[0])?.slug
}

function reasonOf(error: unknown): ThreadStartReason {
  // An rpc error says too little by itself, so its tag and then its message are looked at; other
  // T3 reasons pass unchanged.
  if (error instanceof T3Error && error.reason !== 'rpc') return error.reason
  if (error instanceof T3Error && error.tag === 'ThreadManagementProviderInstanceDisabledError')
    return 'harness_disabled'
  return /project not found/i.test(messageOf(error)) ? 'project_not_registered' : 'launch_failed'
}
