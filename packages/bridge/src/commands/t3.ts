import { readT3ThreadList, type T3ThreadList, type T3ThreadRow } from '@varlo/protocol/t3Sharing'
import { pairWithT3 } from '../adapters/t3/pairing'
import { bridgeHome, updateConfig } from '../config'
import type { LocalRequest } from '../local/localClient'
import { asSaved, until } from '../threads/t3Pairing'
import { askBridge } from './runningBridge'
import { flag } from './words'

const LIST_TIMEOUT_MS = 10_000
const SHARE_TIMEOUT_MS = 30_000
const NOT_PAIRED = "The bridge isn't paired with T3 Code on this machine: varlo-bridge t3-pair."

const WITHOUT_LIST: Partial<Record<T3ThreadList['state'], string>> = {
  no_t3: 'This bridge has no T3 Code adapter.',
  sharing_stopped: 'Sharing is stopped on this machine. Restart the bridge to share again.',
  not_paired: NOT_PAIRED,
  needs_pairing: NOT_PAIRED,
  connecting: 'The bridge is connecting to T3 Code. Is T3 Code open?',
}

export async function t3Pair(words: string[]): Promise<void> {
  const [url, token, baseDir] = ['--url', '--token', '--base-dir'].map((name) => flag(words, name))
  const session = await pairWithT3({ url, token, baseDir })
  await updateConfig(bridgeHome(), (config) => Object.assign(config, { t3: asSaved(session) }))
  console.log(
    `Paired with T3 Code at ${session.url} (${session.scope})${until(session)}. A running bridge picks it up within 30 seconds if T3 Code refused its old pairing; otherwise restart varlo-bridge run to use it.`,
  )
}

export async function t3Threads(): Promise<void> {
  console.log(t3ThreadsText(await askForList({ type: 't3-threads' }, LIST_TIMEOUT_MS)))
}

export const t3Share = (ids: string[]) => changeSharing('t3-share', ids)
export const t3Unshare = (ids: string[]) => changeSharing('t3-unshare', ids)

async function changeSharing(command: 't3-share' | 't3-unshare', ids: string[]): Promise<void> {
  if (ids.length === 0) throw new Error(`Usage: varlo-bridge ${command} <thread id> [...]`)
  const list = await askForList({ type: 't3-threads' }, LIST_TIMEOUT_MS)
  const { state, machineId, environmentId, revision, threads, missing } = list
  if (state !== 'ready' || !environmentId || !machineId) throw new Error(t3ThreadsText(list))
  const picked = new Set(
    [...threads.filter(({ shared, fromZozu }) => shared && !fromZozu), ...missing].map(({ id }) => id),
  )
  for (const id of ids) {
    if (command === 't3-share') picked.add(id)
    else if (!threads.some((thread) => thread.id === id && thread.fromZozu)) picked.delete(id)
    else throw new Error(`${id} was started from the room, so it stays shared. End it from the room or in T3 Code.`)
  }
  const request = { type: 't3-share', machineId, environmentId, revision, threads: [...picked] }
  console.log(t3ThreadsText(await askForList(request, SHARE_TIMEOUT_MS)))
}

async function askForList(request: LocalRequest, timeoutMs: number): Promise<T3ThreadList> {
  const list = readT3ThreadList(await askBridge(request, undefined, timeoutMs))
  if (!list) throw new Error('The bridge answered without a list.')
  return list
}

function t3ThreadsText({ state, threads, missing, otherEnvironment }: T3ThreadList): string {
  const mark = ({ fromZozu, shared }: T3ThreadRow) => (fromZozu ? 'zozu   ' : shared ? 'shared ' : 'private')
  const sorted = threads.toSorted(
    (a, b) =>
      Number(b.shared) - Number(a.shared) || a.project.localeCompare(b.project) || a.title.localeCompare(b.title),
  )
  const lines = [
    ...sorted.map((row) => `${mark(row)}  ${row.id}  ${row.title} (${row.project}, ${row.state})`),
    ...missing.map(
      ({ id, title = "Not in T3 Code's list now", project }) =>
        `shared   ${id}  ${title}${project ? ` (${project})` : ''}`,
    ),
  ]
  if (otherEnvironment) {
    lines.push(`${otherEnvironment} thread(s) were picked in another T3 Code environment and aren't shared here.`)
  }
  return WITHOUT_LIST[state] ?? (lines.join('\n') || 'T3 Code has no threads on this machine.')
}
