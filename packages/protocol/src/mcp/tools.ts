import { withoutBallast } from '../withoutBallast'
import { COMPLETE } from './revisions'

interface CataloguedFunction {
  name: string
  kind: string
  scope: string
  realm?: string
  description: string
  inputSchema: { properties?: Record<string, { description?: string }> }
}

// Some harnesses send every tool with each request. An agent's key says which team is meant, and a text whom it names.
const NEEDLESS_FOR_AGENTS = /^(A team id\. Needed only by a person|Not needed)/

/** The agent's key lacks the function's scope. */
interface Lacking {
  addedBy?: string
}

export type ToolResult = ReturnType<typeof toolResult> & { isError?: true }

export function toolName(functionName: string): string {
  return functionName.replaceAll('.', '_')
}

export function zozuTool(fn: CataloguedFunction, lacking?: Lacking) {
  return {
    name: toolName(fn.name),
    description: `${fn.description} (${rightsNote(fn, lacking)})`,
    inputSchema: fn.inputSchema,
    annotations: { readOnlyHint: fn.kind === 'query' },
  }
}

export function agentTool(fn: CataloguedFunction, lacking?: Lacking) {
  const { properties = {}, ...schema } = fn.inputSchema
  const needed = Object.entries(properties).filter(([, { description = '' }]) => !NEEDLESS_FOR_AGENTS.test(description))
  return { ...zozuTool(fn, lacking), inputSchema: { ...schema, properties: Object.fromEntries(needed) } }
}

/** `note` is what the room has to say about a call that worked. */
export function toolResult(value: unknown, note?: string) {
  return textResult(value === null ? 'ok' : JSON.stringify(withoutBallast(value), null, 2), ...(note ? [note] : []))
}

/** A result and no JSON-RPC error, so that the agent reads it like any other answer. */
export function toolFailure(text: string): ToolResult {
  return { ...textResult(text), isError: true }
}

export function noSuchTool(name: string): ToolResult {
  return toolFailure(`not_found: No Roda API function is exposed as the tool ${name}.`)
}

function rightsNote({ realm, scope }: CataloguedFunction, lacking?: Lacking): string {
  if (realm === 'account') return 'account: for the signed-in person, in no team'
  const adder = lacking?.addedBy ? `, and ${lacking.addedBy}, who added you, can add it` : ''
  const note = lacking ? `; your key lacks it${adder}` : ''
  return realm === 'pair' ? `pair: in no team; an agent key needs the ${scope} scope${note}` : `scope: ${scope}${note}`
}

function textResult(...texts: string[]) {
  return { ...COMPLETE, content: texts.map((text) => ({ type: 'text' as const, text })) }
}
