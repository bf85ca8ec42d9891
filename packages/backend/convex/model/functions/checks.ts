import { onOneLine } from '@varlo/protocol/hiddenCharacters'
import { refuse } from './refuse'

const MAX_NAME_LENGTH = 80

export function requireName(typed: string, whenBlank: string, maxLength = MAX_NAME_LENGTH): string {
  const name = onOneLine(typed)
  if (!name) refuse('invalid', whenBlank)
  return name.length <= maxLength ? name : refuse('invalid', `Use at most ${maxLength} characters.`)
}

export function requireLimit(limit: number, max: number): number {
  const fits = Number.isInteger(limit) && limit >= 1 && limit <= max
  return fits ? limit : refuse('invalid', `Pass limit as a whole number from 1 to ${max}.`)
}
