import { chmod } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import type { MachineLimits } from '@varlo/protocol/records'
import { withConfigLock } from './configLock'
import { DEFAULT_LIMITS, validateLimits } from './limits'

export type BridgeConfig = {
  url?: string
  /** Absent while the computer is unpaired. */
  token?: string
  machineId?: string
  teamId?: string
  /** Null or absent for a machine of the whole team. */
  belongsTo?: string | null
  linkedBy?: string
  /** The last room message that the bridge handled. */
  afterSeq?: number
  limits: MachineLimits
  /** Whatever else the file holds is kept as it is. */
  [other: string]: unknown
}

const PAIRING_FIELDS = ['token', 'machineId', 'teamId', 'belongsTo', 'linkedBy', 'afterSeq'] as const

/** Readers need no lock: a save replaces the file in one step. */
export async function loadConfig(home: string): Promise<BridgeConfig> {
  const text = await readIfThere(configPath(home))
  if (text === undefined) return { limits: { ...DEFAULT_LIMITS } }
  try {
    return readConfig(JSON.parse(text))
  } catch (error) {
    // The parser quotes the text around its stumble, and that may be the token.
    if (error instanceof SyntaxError) throw new Error(`${configPath(home)} isn't valid JSON.`)
    throw error
  }
}

/** With `token`, nothing is written once the file holds another pairing: an older bridge must not write into it. */
export function updateConfig(
  home: string,
  change: (config: BridgeConfig) => void,
  { token, waitMs }: { token?: string; waitMs?: number } = {},
): Promise<boolean> {
  const update = async () => {
    const config = await loadConfig(home)
    if (token !== undefined && config.token !== token) return false
    change(config)
    await saveConfig(config, home)
    return true
  }
  return withConfigLock(home, update, { waitMs })
}

export function forgetPairing(config: BridgeConfig): void {
  for (const field of PAIRING_FIELDS) delete config[field]
}

async function saveConfig(config: BridgeConfig, home: string): Promise<void> {
  validateLimits(config.limits)
  await chmod(home, 0o700)
  await replacePrivateJson(configPath(home), config, { isSynced: true })
}

function readConfig(saved: unknown): BridgeConfig {
  const fields = isRecord(saved) ? saved : {}
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
  return {
    ...fields,
    url: text(fields.url),
    token: text(fields.token),
    machineId: text(fields.machineId),
    teamId: text(fields.teamId),
    belongsTo: fields.belongsTo === null ? null : text(fields.belongsTo),
    linkedBy: text(fields.linkedBy),
    afterSeq: typeof fields.afterSeq === 'number' ? fields.afterSeq : undefined,
    limits: validateLimits(fields.limits),
  }
}

function configPath(home: string): string {
  return join(home, 'bridge.json')
}
