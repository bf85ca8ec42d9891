import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { serveHttp } from '@varlo/bridge/testing/httpServer'
import { vi } from 'vitest'

/** Codex has the tools of an MCP server in a namespace. */
export type ToolCall = { name: string; namespace?: string; input: object }
type Answer = string | ToolCall[]
type Body = { messages?: unknown; input?: unknown; tools?: unknown[]; text?: { format?: unknown } }
type Event = [type: string, fields?: object]

/** An agent's question to its model. Its turn goes on for as long as this has no answer. */
export interface ModelRequest {
  /** How often a text stands in the conversation that the model is shown. */
  count(text: string): number
  conversation: string
  /** All that is sent with it: instructions, tools and conversation, as JSON. */
  body: string
  answer(answer: Answer): void
  fail(): void
}

/** The model behind a real Claude Code or Codex, on loopback. The test gives each answer. */
export async function startScriptedModel() {
  const waiting: ModelRequest[] = []
  const url = await serveHttp(async (request, response) => {
    const body = (await json(request).catch(() => ({}))) as Body
    const eventsOf = request.url?.startsWith('/v1/responses') ? responseEvents : messageEvents
    const answer = (given: Answer) => stream(response, eventsOf(given))
    // Both also ask for titles and the like, which are no part of any script.
    if (!body.tools?.length || body.text?.format) return answer('Untitled')
    const conversation = JSON.stringify(body.messages ?? body.input)
    const error = JSON.stringify({ type: 'error', error: { type: 'invalid_request_error', message: 'Scripted.' } })
    const fail = () => void response.writeHead(400).end(error)
    const count = (text: string) => conversation.split(text).length - 1
    waiting.push({ conversation, body: JSON.stringify(body), count, answer, fail })
  })
  const next = () => vi.waitUntil(() => waiting.shift(), { timeout: 30_000, interval: 10 })
  return { url, next, waiting }
}

function stream(response: ServerResponse, events: Event[]): void {
  const text = events.map(([type, fields]) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
  response.writeHead(200, { 'content-type': 'text/event-stream' }).end(text.join(''))
}

function messageEvents(answer: Answer): Event[] {
  const blocks =
    typeof answer === 'string'
      ? [
          [
            { type: 'text', text: '' },
            { type: 'text_delta', text: answer },
          ],
        ]
      : answer.map(({ name, input }) => [
          { type: 'tool_use', id: `toolu_${randomUUID()}`, name, input: {} },
          { type: 'input_json_delta', partial_json: JSON.stringify(input) },
        ])
  const usage = { input_tokens: 1, output_tokens: 1 }
  return [
    ['message_start', { message: { id: randomUUID(), role: 'assistant', model: 'scripted', content: [], usage } }],
    ...blocks.flatMap(([content_block, delta], index): Event[] => [
      ['content_block_start', { index, content_block }],
      ['content_block_delta', { index, delta }],
      ['content_block_stop', { index }],
    ]),
    ['message_delta', { delta: { stop_reason: typeof answer === 'string' ? 'end_turn' : 'tool_use' }, usage }],
    ['message_stop'],
  ]
}

function responseEvents(answer: Answer): Event[] {
  const response = { id: randomUUID() }
  const items =
    typeof answer === 'string'
      ? [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text: answer }] }]
      : answer.map(({ name, namespace, input }) => ({
          type: 'function_call',
          call_id: randomUUID(),
          name,
          namespace,
          arguments: JSON.stringify(input),
        }))
  return [
    ['response.created', { response }],
    ...items.map((item): Event => ['response.output_item.done', { item }]),
    ['response.completed', { response }],
  ]
}
