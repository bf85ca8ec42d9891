import type { MentionPick } from '../../lib/chat'

export interface Written {
  text: string
  picks: MentionPick[]
}

interface Edit extends Written {
  channelId: string
}

// Outside the views, so that a look at another one loses no half-made edit.
const edits = new Map<string, Edit>()

export function keepEdit(me: string, messageId: string, edit: Edit): void {
  edits.set(`${me} ${messageId}`, edit)
}

export function dropEdit(me: string, messageId: string): void {
  edits.delete(`${me} ${messageId}`)
}

export function unsentEdit(me: string, messageId: string): Written | undefined {
  return edits.get(`${me} ${messageId}`)
}

/** The message in that channel whose edit was left standing. */
export function messageBeingEdited(me: string, channelId: string): string | undefined {
  const [key] = [...edits].findLast(([place, edit]) => place.startsWith(`${me} `) && edit.channelId === channelId) ?? []
  return key?.slice(me.length + 1)
}
