import { recordsOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { CodexAppServer } from '@varlo/protocol/node/codexConnection'
import type { ByEvent } from './codexHooks'

const LIST_TIMEOUT_MS = 15_000

/** No `problem` means trusted. `hashes` are those by which the server would trust the hooks, when only that is amiss. */
export type TrustVerdict = { codex?: string; problem?: string; hashes?: ByEvent }

export async function hookTrust(socket: string, keys: ByEvent): Promise<TrustVerdict> {
  let server: CodexAppServer | undefined
  let verdict: TrustVerdict
  try {
    server = await CodexAppServer.open(socket)
    const answer = await server.call('hooks/list', {}, LIST_TIMEOUT_MS)
    const hooks = recordsOf(isRecord(answer) && answer.data).flatMap((entry) => recordsOf(entry.hooks))
    verdict = judge(hooks, keys)
  } catch (error) {
    verdict = { problem: `it couldn't list its hooks (${messageOf(error)})` }
  }
  server?.close()
  // The server gives its version under the name of its first client, which is ours.
  return { ...verdict, codex: server?.userAgent?.replace(/^varlo_zozu\/(\S+).*/s, 'Codex $1') }
}

function judge(listed: Record<string, unknown>[], keys: ByEvent): TrustVerdict {
  const ours = Object.entries(keys).map(([event, key]) => ({
    event,
    hook: listed.find((hook) => hook.key === key) ?? {},
  }))
  const eventsWhere = (holds: (hook: Record<string, unknown>) => boolean) =>
    ours.flatMap(({ event, hook }) => (holds(hook) ? [event] : [])).join(', ')
  const unlisted = eventsWhere(({ currentHash }) => typeof currentHash !== 'string')
  if (unlisted) return { problem: `it didn't load them (${unlisted}; are hooks turned off?)` }
  const off = eventsWhere(({ enabled }) => enabled === false)
  if (off) return { problem: `they're turned off in /hooks (${off})` }
  const untrusted = eventsWhere(({ trustStatus }) => trustStatus !== 'trusted')
  if (!untrusted) return {}
  const hashes = Object.fromEntries(ours.map(({ event, hook }) => [event, String(hook.currentHash)]))
  return { problem: `it doesn't trust them (${untrusted})`, hashes }
}
