import { createRequire } from 'node:module'
import { compileFunction } from 'node:vm'
import type { Clock } from '../clock'
import type { Schema } from '../store/schema'
import type { FunctionKind } from './call'
import { Copy, moduleOf } from './copy'
import { alreadyEnded, globalsFor, type Runtime } from './globals'

export interface Bundle {
  source: string
  /** The "use node" modules, bundled apart. */
  nodeSource: string
  nodeModules: string[]
}

/** The room's functions, evaluated once for each kind of surroundings that they run in. */
export class Functions {
  private environment: Record<string, string> = {}
  private readonly copies = new Map<string, Copy>()
  private readonly compiled = new Map<string, ReturnType<typeof compileFunction>>()

  constructor(
    private readonly bundle: Bundle,
    private readonly clock: Clock,
    private readonly log: (line: string) => void,
  ) {}

  schema(): Schema {
    return JSON.parse(this.forTransactions().described('schema') ?? '{"tables":[]}')
  }

  kindOf(name: string): FunctionKind | undefined {
    return this.isForNode(name) ? 'action' : this.forTransactions().find(name)?.kind
  }

  /** Modules may have read a setting as they loaded, so all copies are made anew. */
  setEnvironment(environment: Record<string, string>): void {
    this.environment = environment
    this.copies.clear()
  }

  /** `depth` counts the queries and mutations that wait for this one. */
  forTransactions(depth = 0): Copy {
    return this.copy('transaction', depth)
  }

  /** Without a name, for the HTTP routes. */
  forActions(name = ''): Copy {
    return this.copy(this.isForNode(name) ? 'node' : 'action')
  }

  private isForNode(name: string): boolean {
    return this.bundle.nodeModules.includes(moduleOf(name))
  }

  private copy(runtime: Runtime, depth = 0): Copy {
    const copy = this.copies.get(runtime + depth) ?? this.evaluate(runtime)
    this.copies.set(runtime + depth, copy)
    return copy
  }

  // A function body whose parameters shadow the globals. In a context of its own, `instanceof ArrayBuffer` would fail.
  private evaluate(runtime: Runtime): Copy {
    return new Copy((copy) => {
      const module = { exports: Object.create(null) }
      const globals = globalsFor(runtime, {
        syscalls: () => copy.syscalls ?? alreadyEnded(),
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
    const { source, nodeSource } = this.bundle
    const [filename, code] = runtime === 'node' ? ['node-functions', nodeSource] : ['functions', source]
    const body = this.compiled.get(filename) ?? compileFunction(`'use strict';${code}`, parameters, { filename })
    this.compiled.set(filename, body)
    return body
  }
}
