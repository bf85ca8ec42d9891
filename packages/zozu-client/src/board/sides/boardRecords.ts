/*
 * Reads the board's JSON answers into typed values through zod schemas that bend rather than fail.
 * Lenient fields are built up into attachments, tasks, messages and events, and these into one
 * body shape that serves for different kinds of answer. `readBoardBody` applies that shape, and
 * the helpers after it pick ids, actors and text out of parsed messages and events by trying one
 * field after another. No state is kept.
 */
import { z } from 'zod'

// The board is somebody else's program: a field of another form counts as absent, so one odd row stops nothing.
function lenient<Shape extends z.ZodType>(shape: Shape) {
  return shape.optional().catch(undefined)
}

/**
 * A numeric id becomes a string, so 42 and "42" compare as equal and work as the same map key.
 */
const someId = z.union([z.string(), z.number().transform(String)])
const id = lenient(someId)
const text = lenient(z.string())
const number = lenient(z.number())
const needs = lenient(z.array(someId))
const person = lenient(z.object({ id: text, actor: text, name: text, handle: text }))

/**
 * The id is the one required field: a single attachment without it makes the whole `attachments`
 * list of its message absent.
 */
const attachment = z.object({ id: someId, name: text, type: text, size: number })

const task = z.object({
  state: text,
  needs,
  result: text,
  reason: text,
  blocked: lenient(z.object({ kind: text, reason: text })),
})

const message = z.object({
  id,
  text,
  channel: text,
  author: person,
  by: person,
  re: id,
  replyTo: id,
  deleted: lenient(z.boolean()),
  attachments: lenient(z.array(attachment)),
  task: lenient(task),
})

const event = z.object({
  type: z.string().catch(''),
  cursor: id,
  actor: person,
  message: lenient(message),
  payload: lenient(
    z.object({ id, text, emoji: text, by: person, needs, epoch: number, kind: text, result: text, reason: text }),
  ),
})

/** All that the bridge reads of any answer of the board. */
const body = z.object({
  id,
  actor: text,
  cursor: id,
  events: lenient(z.array(event.catch({ type: '' }))),
  message: lenient(message),
  task: lenient(message),
  tasks: lenient(z.array(z.object({ message: lenient(message) }))),
  attachment: lenient(z.object({ id })),
  url: text,
  headers: lenient(z.record(z.string(), z.string())),
  claim: lenient(z.object({ epoch: number, token: text })),
  epoch: number,
  token: text,
})

export type BoardAttachment = z.infer<typeof attachment>
export type BoardMessage = z.infer<typeof message>
export type BoardEvent = z.infer<typeof event>
export type BoardBody = z.infer<typeof body>

/**
 * With every field lenient, the parse fails only when the value itself isn't an object, such as a
 * bare string. That reads as an empty body.
 */
export function readBoardBody(value: unknown): BoardBody {
  return body.safeParse(value).data ?? {}
}

/**
 * `||` rather than `??`, so an empty `re` falls through to `replyTo`, and two empty fields mean no
 * parent.
 */
export function parentOf(post: BoardMessage): string | undefined {
  return post.re || post.replyTo || undefined
}

export function actorOfPost({ actor, message }: BoardEvent): string {
  return actor?.id ?? message?.by?.actor ?? message?.author?.id ?? ''
}

/**
 * The payload's `by` goes before the event's actor here, while `actorOfPost` starts with the
 * event's. An empty string stands for nobody named, which `mayBeSameActor` treats as unknown.
 */
export function actorOfChange({ actor, payload }: BoardEvent): string {
  return payload?.by?.actor ?? actor?.id ?? ''
}

export function changedMessageId({ message, payload }: BoardEvent): string {
  return payload?.id ?? message?.id ?? ''
}

/**
 * `??` keeps an empty payload text as an edit to nothing, instead of falling back to the message's
 * text.
 */
export function editedText({ message, payload }: BoardEvent): string | undefined {
  return payload?.text ?? message?.text
}

/** Whether a change may be the bridge's own: only two known actors can be told apart. */
export function mayBeSameActor(bridgeActor: string | undefined, actor: string): boolean {
  return !bridgeActor || !actor || bridgeActor === actor
}
