import { isRecord } from '@varlo/protocol/isRecord'
import type { HttpRouter, mutationGeneric } from 'convex/server'
import { checkValue } from '../transaction/limits'
import { describeMismatch, type TableNameOf, type Validator } from '../values/validators'
import type { Call, FunctionKind } from './call'
import type { Syscalls } from './globals'

/** What a bundle exports. The one for Node has only `modules`. */
export interface BundleExports {
  modules: Map<string, Record<string, unknown>>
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

interface Callable {
  kind: FunctionKind
  isPublic: boolean
  args: Validator
  returns: Validator | null
  invoke(args: string): Promise<string>
}

/** One evaluation of a bundle. It runs one function at a time, so that syscalls never mix. */
export class Copy {
  syscalls: Syscalls | undefined
  readonly exports: BundleExports
  private readonly callables = new Map<unknown, Callable>()

  constructor(evaluate: (copy: Copy) => BundleExports) {
    this.exports = evaluate(this)
  }

  /** Answers the result as JSON text. */
  async call(kind: FunctionKind, call: Call, tableNameOf: TableNameOf): Promise<string> {
    const callable = this.find(call.name)
    if (!callable || !(callable.isPublic || call.isFromRoom)) {
      throw new Error(`Could not find ${call.isFromRoom ? '' : 'public '}function for '${call.name}'.`)
    }
    if (callable.kind !== kind) throw new Error(`Called ${call.name} as ${kind}, but its kind is ${callable.kind}.`)
    const args = JSON.stringify([call.args])
    checkValue('The arguments are', args)
    const badArgument = describeMismatch(callable.args, call.args, tableNameOf)
    if (badArgument) throw new Error(`ArgumentValidationError: ${badArgument}`)

    const result = await callable.invoke(args)
    checkValue('The result is', result)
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

  route(method: string, path: string): ((request: Request) => Promise<unknown>) | undefined {
    const router = this.exports.modules.get('http')?.default
    const [action] = (isRouter(router) && router.lookup(path, method as 'GET')) || []
    const invoke: unknown = action && Reflect.get(action, 'invokeHttpAction')
    return typeof invoke === 'function' ? (request) => invoke(request) : undefined
  }
}

export function moduleOf(name: string): string {
  return name.replace(/(\.js)?(:.*)?$/, '')
}

export function toCallable(exported: unknown): Callable | undefined {
  if (!isRegistered(exported)) return undefined
  const { invokeQuery, invokeMutation, invokeAction } = exported
  const invoke = invokeQuery ?? invokeMutation ?? invokeAction?.bind(undefined, '')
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

function isRouter(exported: unknown): exported is HttpRouter {
  return isRecord(exported) && exported.isRouter === true
}
