import { withoutInvisible } from '@varlo/protocol/hiddenCharacters'
import { refuse } from './refuse'

const MAX_NAME_LENGTH = 80

/** The name without the white space around it and what nobody sees of it. */
export function requireName(typed: string, whenBlank: string, maxLength = MAX_NAME_LENGTH): string {
  const name = withoutInvisible(typed).trim()
  if (!name) refuse('invalid', whenBlank)
  return name.length <= maxLength ? name : refuse('invalid', `Use at most ${maxLength} characters.`)
}

export function requireLimit(limit: number, max: number): number {
  const fits = Number.isInteger(limit) && limit >= 1 && limit <= max
  return fits ? limit : refuse('invalid', `Pass limit as a whole number from 1 to ${max}.`)
}
