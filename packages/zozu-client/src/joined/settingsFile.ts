import { readFile, realpath, rm, stat } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { type HookBlock, withGroups, withoutGroups } from './hookBlock'
import type { RecordedHooks } from './sessionFiles'

// Whoever changes a Claude Code settings file holds its lock.

type Settings = Record<string, unknown> & { hooks?: HookBlock }

/** Nothing for a missing file. One that we couldn't write back unharmed fails. */
export async function readSettings(file: string): Promise<{ text: string; settings: Settings } | undefined> {
  const text = await readFile(file, 'utf8').catch((error) => {
    if (systemErrorCode(error) !== 'ENOENT') throw error
  })
  return typeof text === 'string' ? { text, settings: parseSettings(file, text) } : undefined
}

/** Answers the text that the file had; nothing when it was made now. */
export async function addHooks(file: string, block: HookBlock): Promise<string | undefined> {
  const { text, settings = {} } = (await readSettings(file)) ?? {}
  const changed = { ...settings, hooks: withGroups(settings.hooks ?? {}, block) }
  if (!isDeepStrictEqual(changed, settings)) await writeSettings(file, settingsText(changed))
  return text
}

export async function removeHooks({ file, block, created, original }: RecordedHooks): Promise<void> {
  const found = await readSettings(file).catch(() => undefined)
  if (!found) return
  const left = settingsWithout(found.settings, block)
  if (created && Object.keys(left).length === 0) return rm(file, { force: true })
  if (isDeepStrictEqual(left, found.settings)) return
  const isAsBefore = original !== undefined && saysTheSame(parseSettings(file, original), left)
  await writeSettings(file, isAsBefore ? original : settingsText(left))
}

function parseSettings(file: string, text: string): Settings {
  let settings: unknown
  try {
    settings = JSON.parse(text.trim() || '{}')
  } catch (cause) {
    throw new Error(`${file} isn't valid JSON: ${messageOf(cause)}`, { cause })
  }
  if (!isRecord(settings)) throw new Error(`${file} isn't a JSON object.`)
  if (!hasUsableHooks(settings)) throw new Error(`The hooks in ${file} aren't a list for each event.`)
  return settings
}

function hasUsableHooks(settings: Record<string, unknown>): settings is Settings {
  const hooks = settings.hooks ?? {}
  return isRecord(hooks) && Object.values(hooks).every(Array.isArray)
}

function settingsWithout(settings: Settings, block: HookBlock): Settings {
  const { hooks: before, ...others } = settings
  const hooks = withoutGroups(before ?? {}, block)
  return Object.keys(hooks).length > 0 ? { ...settings, hooks } : others
}

/** An event without groups says nothing, and taking ours out of such a one drops it. */
function saysTheSame(...pair: [Settings, Settings]): boolean {
  const [first, second] = pair.map(({ hooks, ...others }) => ({
    others,
    hooks: Object.fromEntries(Object.entries(hooks ?? {}).filter(([, groups]) => groups.length > 0)),
  }))
  return isDeepStrictEqual(first, second)
}

function settingsText(settings: Settings): string {
  return `${JSON.stringify(settings, null, 2)}\n`
}

/** Whole, since Claude Code reads it at any moment. It keeps its permissions, and a link to it stays a link. */
async function writeSettings(file: string, text: string): Promise<void> {
  const target = await realpath(file).catch(() => file)
  const facts = await stat(target).catch(() => undefined)
  await replaceFile(target, text, facts && facts.mode & 0o777)
}
