import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { messageOf } from '@varlo/protocol/messageOf'
import type { Args, ZozuClient } from '../client/zozuClient'
import { invalid } from '../events/streamErrors'
import { waitForNamedRuns, waitForRuns } from '../waits/runWaits'
import { runInTerminal, waitForTerminal } from '../waits/terminalWaits'

const MAX_RUN_IDS = 50
// Clients give up on a request after a minute.
const DEFAULT_WAIT_MS = 50_000

type Call = (client: ZozuClient, args: Args, signal: AbortSignal) => Promise<unknown>

export const CLIENT_TOOL_CALLS = new Map<string, Call>([
  ['upload_attachment', uploadFile],
  ['run_in_terminal', runCommand],
  ['wait_for_terminal', awaitTerminal],
  ['wait_for_runs', awaitRuns],
  ['wait_for_named_runs', awaitNamedRuns],
])

async function uploadFile(client: ZozuClient, { path, name, contentType, teamId }: Args) {
  if (!isFilled(path)) throw invalid("Pass the file's path.")
  const bytes = await readFile(path).catch((error) =>
    Promise.reject(invalid(`Could not read ${path}: ${messageOf(error)}`)),
  )
  return client.upload(bytes, filled(name) ?? basename(path), filled(contentType), { teamId: filled(teamId) })
}

/** What has been typed can't be taken back, so a cancellation doesn't shorten it. */
function runCommand(client: ZozuClient, { terminalId, command, teamId, waitMs, idleMs }: Args) {
  if (typeof terminalId !== 'string' || typeof command !== 'string') {
    throw invalid('Pass terminalId (from runs_start) and command.')
  }
  const limits = { waitMs: numeric(waitMs), idleMs: numeric(idleMs) }
  return runInTerminal(client, { terminalId, command, teamId: filled(teamId), ...limits })
}

function awaitTerminal(
  client: ZozuClient,
  { terminalId, teamId, waitMs, afterSeq, afterOffset }: Args,
  signal: AbortSignal,
) {
  if (typeof terminalId !== 'string') throw invalid('Pass terminalId (from runs_start).')
  const start = { afterSeq: numeric(afterSeq), afterOffset: numeric(afterOffset) }
  const limit = { waitMs: numeric(waitMs) ?? DEFAULT_WAIT_MS }
  return waitForTerminal(client, { terminalId, teamId: filled(teamId), ...limit, ...start, signal })
}

function awaitRuns(client: ZozuClient, args: Args, signal: AbortSignal) {
  const { after, runIds } = args
  if (after !== undefined && typeof after !== 'number') throw invalid('Pass the numeric timestamp checkpoint as after.')
  if (runIds !== undefined && !(Array.isArray(runIds) && runIds.length <= MAX_RUN_IDS && runIds.every(isFilled))) {
    throw invalid(`Pass runIds as a list of at most ${MAX_RUN_IDS} nonempty run IDs.`)
  }
  return waitForRuns(client, { after, runIds, ...readRunWait(args), signal })
}

function awaitNamedRuns(client: ZozuClient, args: Args, signal: AbortSignal) {
  const { after, runIds } = args
  if (!Array.isArray(runIds) || !runIds.every((runId) => typeof runId === 'string')) {
    throw invalid('Pass runIds as a list of run IDs.')
  }
  if (after !== undefined && typeof after !== 'string') throw invalid('Pass the opaque named checkpoint as after.')
  return waitForNamedRuns(client, { after, runIds, ...readRunWait(args), signal })
}

function readRunWait({ teamId, waitMs }: Args) {
  if (teamId !== undefined && !isFilled(teamId)) throw invalid('Pass teamId as a nonempty string.')
  if (waitMs !== undefined && typeof waitMs !== 'number') throw invalid('Pass waitMs as a number.')
  return { teamId, waitMs }
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function filled(value: unknown): string | undefined {
  return isFilled(value) ? value : undefined
}

function numeric(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}
