import type { MessageView, Room } from '../sides/room'

const MENTION_TOKEN = /<@(?:run:)?([a-z0-9]{8,64})>/g

/** The body with "@Name" for each mention: the board knows none of the room's ids. */
export async function bodyWithNames(room: Room, { body, format, addressedRuns = [] }: MessageView): Promise<string> {
  if (format === 'html' || !body.includes('<@')) return body
  const names = await room.memberNames()
  for (const { runId, label } of addressedRuns) names.set(runId, label)
  return body.replace(MENTION_TOKEN, (token, id) => (names.has(id) ? `@${names.get(id)}` : token))
}
