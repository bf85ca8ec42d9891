import { realClock } from '../waits/clock'
import type { Run } from './run'
import { hasAnyCode } from './sides/room'

const PAUSE_BETWEEN_LOOKS_MS = 5000

/** Names what the bridge's key lacks. Only without the right to read does the whole bridge have to wait. */
export async function checkScopes(run: Run): Promise<void> {
  const { scopes, adder } = await missingScopes(run)
  if (scopes.length === 0) return
  const list = new Intl.ListFormat('en').format(scopes)
  run.note(`This key lacks ${list}. What needs that waits until ${adder} adds it.`)
  while (!run.isStopped && (await missingScopes(run)).scopes.includes('zozu.read')) {
    await realClock.sleep(PAUSE_BETWEEN_LOOKS_MS, run.signal)
  }
}

/** Such a refusal ends when somebody grants the scope, so what was refused has to wait. */
export async function isForWantOfScope(run: Run, error: unknown): Promise<boolean> {
  return hasAnyCode(error, 'forbidden') && (await missingScopes(run)).scopes.length > 0
}

async function missingScopes({ room, options }: Run): Promise<{ scopes: string[]; adder: string }> {
  const needed = ['zozu.read', 'messages.post', ...(options.syncTasks ? ['work.manage'] : [])]
  const { lacksScopes = [], addedBy } = await room.me()
  return { scopes: needed.filter((scope) => lacksScopes.includes(scope)), adder: addedBy?.name ?? 'an admin' }
}
