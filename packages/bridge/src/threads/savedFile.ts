import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { isRecord } from '@varlo/protocol'
import { replaceFile } from '@varlo/protocol/node/replaceFile'

export type PairingIds = { machineId?: string; teamId?: string }

export async function saveCompactJson(file: string, value: object): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await replaceFile(file, JSON.stringify(value), 0o600)
}

/** Every pairing is a new machine, perhaps of another team: what was saved for another is never read. */
export function isSavedFor(
  saved: unknown,
  version: number,
  pairing: PairingIds = {},
): saved is Record<string, unknown> {
  return (
    isRecord(saved) && saved.v === version && saved.machineId === pairing.machineId && saved.teamId === pairing.teamId
  )
}
