import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { Profiles } from './store'

export type Pairing = { machineId: string; teamId?: string }

/** Sign-ins kept for one pairing never serve another: their folder is marked, and all in it forsaken when the mark differs. */
export async function scopeProfiles(root: string, { machineId, teamId }: Pairing): Promise<void> {
  const marker = join(root, '.pairing.json')
  const text = await readIfThere(marker)
  // Whose sign-ins lie under a damaged mark, nobody can tell.
  const marked = text === undefined ? { machineId, teamId } : parseJson(text)
  const isOwn = isRecord(marked) && marked.machineId === machineId && marked.teamId === teamId
  if (isOwn && text !== undefined) return
  if (!isOwn) await new Profiles(root).forsakeAll()
  await mkdir(root, { recursive: true, mode: 0o700 })
  await replaceFile(marker, JSON.stringify({ machineId, teamId }), 0o600, { isSynced: true })
}
