import { createRequire } from 'node:module'
import { compileFunction } from 'node:vm'
import type { Clock } from '../clock'
import type { Schema } from '../store/schema'
import type { FunctionKind } from './call'
import { Copy, moduleOf } from './copy'
import { globalsFor, type Runtime } from './globals'

const MAX_IDLE_COPIES = 8

export interface Bundle {
  source: string
  /** The "use node" modules, bundled apart. */
  nodeSource: string
  nodeModules: string[]
}

/** The room's functions, in as many copies as run at once. */
export class Functions {
  private environment: Record<string, string> = {}
  private transactionCopies: Copy[] = []
  private idleCopies: Record<'action' | 'node', Copy[]> = { action: [], node: [] }
  private readonly compiled = new Map<Runtime, ReturnType<typeof compileFunction>>()

  constructor(
    private readonly bundle: Bundle,
    private readonly clock: Clock,
    private readonly log: (line: string) => void,
  ) {}

  schema(): Schema {
    return JSON.parse(this.forTransactions().described('schema') ?? '{"tables":[]}')
  }

  kindOf(name: string): FunctionKind | undefined {
    return this.runtimeOf(name) === 'node' ? 'action' : this.forTransactions().find(name)?.kind
  }

  runtimeOf(actionName: string): 'action' | 'node' {
    return this.bundle.nodeModules.includes(moduleOf(actionName)) ? 'node' : 'action'
  }

  /** Modules may have read a setting as they loaded, so all copies are made anew. */
  setEnvironment(environment: Record<string, string>): void {
    this.environment = environment
    this.transactionCopies = []
    this.idleCopies = { action: [], node: [] }
  }

  /** `depth` counts the queries and mutations that wait for this one. */
  forTransactions(depth = 0): Copy {
    this.transactionCopies[depth] ??= this.evaluate('transaction')
    return this.transactionCopies[depth]
  }

  /** A copy for one action alone. One that isn't given back is simply dropped. */
  borrow(runtime: 'action' | 'node'): { copy: Copy; giveBack(): void } {
    const idle = this.idleCopies[runtime]
    const copy = idle.pop() ?? this.evaluate(runtime)
    return { copy, giveBack: () => idle.length < MAX_IDLE_COPIES && idle.push(copy) }
  }

  // A function body whose parameters shadow the globals. In a context of its own, `instanceof ArrayBuffer` would fail.
  private evaluate(runtime: Runtime): Copy {
    return new Copy((copy) => {
      const module = { exports: Object.create(null) }
      const globals = globalsFor(runtime, {
        syscalls: () => copy.syscalls ?? tooLate(),
        now: () => (copy.syscalls ?? this.clock).now(),
        environment: this.environment,
        log: this.log,
      })
      const scope = { ...globals, module, require: runtime === 'node' ? createRequire(process.execPath) : undefined }
      this.compile(runtime, Object.keys(scope))(...Object.values(scope))
      return module.exports
    })
  }

  private compile(runtime: Runtime, parameters: string[]) {
    const source = `'use strict';${runtime === 'node' ? this.bundle.nodeSource : this.bundle.source}`
    const body = this.compiled.get(runtime) ?? compileFunction(source, parameters, { filename: `${runtime}-functions` })
    this.compiled.set(runtime, body)
    return body
  }
}

function tooLate(): never {
  throw new Error('The function has already ended: an `await` is missing.')
}
