import { cutWhole } from '@varlo/protocol/cutWhole'

/** What the room takes in a project's files, their comments and their links from tasks. */

export const MAX_TASK_FILES = 10

// In UTF-16 code units.
export const MAX_FILE_NAME_LENGTH = 200
export const MAX_QUOTE_LENGTH = 500
export const MAX_CONTEXT_LENGTH = 32

/** What the second, third and further file of one name are called: "notes (2).md". */
export function numberedName(name: string, number: number): string {
  if (number === 1) return name
  const [ending = ''] = /\.\w+$/.exec(name) ?? []
  const end = ` (${number})${ending}`
  return cutWhole(name.slice(0, name.length - ending.length), MAX_FILE_NAME_LENGTH - end.length) + end
}
