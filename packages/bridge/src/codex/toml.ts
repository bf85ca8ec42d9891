import { isRecord } from '@varlo/protocol/isRecord'
import { parse, TomlDate } from 'smol-toml'

/** A value as one `-c` option holds it. */
export function inline(value: unknown): string {
  if (typeof value === 'number') return String(value).replace('NaN', 'nan').replace('Infinity', 'inf')
  if (typeof value === 'bigint' || typeof value === 'boolean') return String(value)
  if (value instanceof Date) return value.toISOString()
  if (Array.isArray(value)) return `[${value.map(inline).join(',')}]`
  if (!isRecord(value)) return basicString(String(value))
  const entries = Object.entries(value).map(
    ([key, item]) => `${/^[\w-]+$/.test(key) ? key : basicString(key)}=${inline(item)}`,
  )
  return `{${entries.join(',')}}`
}

/** Like Codex, takes what is no TOML value as text. */
export function readValue(raw: string): unknown {
  try {
    return parse(`value = ${raw}`, { integersAsBigInt: 'asNeeded' }).value
  } catch {
    return raw.replace(/^["']+|["']+$/g, '')
  }
}

export function isTable(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && !Array.isArray(value) && !(value instanceof TomlDate)
}

function basicString(text: string): string {
  const escaped = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
  return `"${text.replace(/["\\]/g, '\\$&').replace(/[\x00-\x1f\x7f]/g, escaped)}"`
}
