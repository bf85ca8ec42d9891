import { isRecord } from '@varlo/protocol/isRecord'
import type { actionGeneric, mutationGeneric } from 'convex/server'
import { checkCharacters, checkValue } from '../transaction/limits'
import { describeMismatch, type TableNameOf, type Validator } from '../values/validators'
import type { Call, FunctionKind } from './call'
import type { Syscalls } from './globals'

/** What a bundle exports. The one for Node has only `modules`. */
export interface BundleExports {
  modules: Map<string, Record<string, unknown>>
  actionGeneric: typeof actionGeneric
  mutationGeneric: typeof mutationGeneric
}

/** The side of a registered function that the `convex` package keeps out of its types. */
interface Registered {
  isPublic?: true
  invokeQuery?(args: string): Promise<string>
  invokeMutation?(args: string): Promise<string>
  invokeAction?(requestId: string, args: string): Promise<string>
  exportArgs(): string
  exportReturns(): string
}

interface Router {
  lookup(path: string, method: string): [{ _handler(ctx: unknown, request: Request): unknown }] | null
}

interface Callable {
  kind: FunctionKind
  isPublic: boolean
  args: Validator
  returns: Validator | null
  invoke(args: string, requestId?: string): Promise<string>
}

/** One evaluation of a bundle. Queries and mutations take turns in theirs; an action's syscalls carry its `requestId`. */
export class Copy {
  syscalls: Syscalls | undefined
  readonly exports: BundleExports
  private readonly callables = new Map<unknown, Callable>()

  constructor(evaluate: (copy: Copy) => BundleExports) {
    this.exports = evaluate(this)
  }

  /** Answers the result as JSON text. */
  async call(kind: FunctionKind, call: Call, tableNameOf: TableNameOf, requestId?: string): Promise<string> {
    const callable = this.find(call.name)
    if (!callable || !(callable.isPublic || call.isFromRoom)) {
      throw new Error(`Could not find ${call.isFromRoom ? '' : 'public '}function for '${call.name}'.`)
    }
    if (callable.kind !== kind) throw new Error(`Called ${call.name} as ${kind}, but its kind is ${callable.kind}.`)
    const args = JSON.stringify([call.args])
    checkValue('The arguments are', args)
    const badArgument = describeMismatch(callable.args, call.args, tableNameOf)
    if (badArgument) throw new Error(`ArgumentValidationError: ${badArgument}`)

    const result = await callable.invoke(args, requestId)
    checkValue('The result is', result)
    // Of all characters beyond the basic plane, JSON.stringify escapes only halves.
    if (result.includes('\\ud')) checkCharacters(JSON.parse(result))
    const badResult = callable.returns && describeMismatch(callable.returns, JSON.parse(result), tableNameOf)
    if (badResult) throw new Error(`ReturnsValidationError: ${badResult}`)
    return result
  }

  find(name: string): Callable | undefined {
    const exported = this.exports.modules.get(moduleOf(name))?.[name.split(':')[1] ?? 'default']
    let callable = this.callables.get(exported)
    if (!callable) {
      callable = toCallable(exported)
      if (callable) this.callables.set(exported, callable)
    }
    return callable
  }

  /** What `schema.ts` or `crons.ts` describes, as JSON text. */
  described(module: 'schema' | 'crons'): string | undefined {
    const described = this.exports.modules.get(module)?.default
    return isRecord(described) && typeof described.export === 'function' ? described.export() : undefined
  }

  /** Nothing when no route matches. */
  async route(request: Request, requestId: string): Promise<Response | undefined> {
    const router = this.exports.modules.get('http')?.default
    const [route] = (isRouter(router) && router.lookup(new URL(request.url).pathname, request.method)) || []
    if (!route) return undefined
    let response: unknown
    // Invoked as an HTTP action it would have no `requestId`, so its handler runs as a plain action's.
    const action = this.exports.actionGeneric(async (ctx) => {
      response = await route._handler(ctx, request)
    })
    await toCallable(action)?.invoke('[{}]', requestId)
    if (response instanceof Response) return response
    throw new Error('An HTTP action must answer a Response.')
  }
}

export function moduleOf(name: string): string {
  return name.replace(/(\.js)?(:.*)?$/, '')
}

export function toCallable(exported: unknown): Callable | undefined {
  if (!isRegistered(exported)) return undefined
  const { invokeQuery, invokeMutation, invokeAction } = exported
  const asAction = invokeAction && ((args: string, requestId = '') => invokeAction(requestId, args))
  const invoke = invokeQuery ?? invokeMutation ?? asAction
  return (
    invoke && {
      kind: invokeQuery ? 'query' : invokeMutation ? 'mutation' : 'action',
      isPublic: exported.isPublic === true,
      args: JSON.parse(exported.exportArgs()),
      returns: JSON.parse(exported.exportReturns()),
      invoke,
    }
  )
}

function isRegistered(exported: unknown): exported is Registered {
  return typeof exported === 'function' && 'exportArgs' in exported
}

function isRouter(exported: unknown): exported is Router {
  return isRecord(exported) && exported.isRouter === true
}
