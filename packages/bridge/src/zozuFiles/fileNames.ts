import { wellFormed } from '@varlo/protocol'
import { savableName } from '@varlo/protocol/node/savableName'

const NAME_LENGTH_MAX = 120
const EXTENSION_LENGTH_MAX = 12

/** Somebody else chose the name: make it one that can't reach outside its folder, and can be opened on every system. */
export function safeFileName(given: string): string {
  const plain = given.replace(/[\u0000-\u001f\u007f"/\\:*?<>|]/g, '_').replace(/^[.\s]+/, '')
  const name = savableName(plain.trim()) || 'file'
  if (name.length <= NAME_LENGTH_MAX) return name
  const { extension } = atExtension(name)
  const kept = extension.length <= EXTENSION_LENGTH_MAX ? extension : ''
  return savableName(wellFormed(name.slice(0, NAME_LENGTH_MAX - kept.length)) + kept)
}

/** Adds the name to `taken`. Case doesn't count, since it doesn't on every file system. */
export function takeFreeName(name: string, taken: Set<string>): string {
  const { stem, extension } = atExtension(name)
  let free = name
  for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${stem} (${number})${extension}`
  taken.add(free.toLowerCase())
  return free
}

function atExtension(name: string): { stem: string; extension: string } {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? { stem: name.slice(0, dot), extension: name.slice(dot) } : { stem: name, extension: '' }
}
