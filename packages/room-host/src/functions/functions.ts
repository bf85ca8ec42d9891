import { createHash } from 'node:crypto'
import { createRequire } from 'node:module'
import { compileFunction } from 'node:vm'
import type { Clock } from '../clock'
import type { Schema } from '../store/schema'
import type { FunctionKind } from './call'
import { Copy, moduleOf } from './copy'
import { alreadyEnded, globalsFor, type Runtime, type Surroundings } from './globals'

const STRICT = "'use strict';"
const PLAIN = 'functions'
const DIGEST_BYTES = 32
// Given the code of another Node.js with nearly the same V8, V8 may take it and crash.
const THIS_NODE = JSON.stringify([process.versions, process.platform, process.config])

export interface Bundle {
  source: string
  /** The "use node" modules, bundled apart. */
  nodeSource: string
  nodeModules: string[]
}

const NOBODYS: Surroundings = { syscalls: alreadyEnded, now: Date.now, environment: {}, log: () => {} }

/** What V8 makes of the functions. The room's start would take longest over that, so the build does it. */
export function compileAhead({ source }: Bundle): Buffer {
  const parameters = Object.keys(scopeOf(globalsFor('transaction', NOBODYS)))
  const options = { filename: PLAIN, produceCachedData: true }
  const { cachedData = Buffer.alloc(0) } = compileFunction(STRICT + source, parameters, options)
  return Buffer.concat([digestOf(source, parameters, cachedData), cachedData])
}

/** V8 itself compares little more than the source's length, and damaged code would end the program or run wrongly. */
function codeOf(source: string, parameters: string[], compiledAhead: Buffer<ArrayBuffer> = Buffer.alloc(0)) {
  const code = compiledAhead.subarray(DIGEST_BYTES)
  const isSound = compiledAhead.subarray(0, DIGEST_BYTES).equals(digestOf(source, parameters, code))
  return isSound ? code : undefined
}

function digestOf(source: string, parameters: string[], code: Buffer): Buffer {
  return createHash('sha256')
    .update([THIS_NODE, ...parameters].join())
    .update(source)
    .update(code)
    .digest()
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
    /** From `compileAhead` of the same bundle. Another build of Node.js passes over it. */
    private readonly compiledAhead?: Buffer<ArrayBuffer>,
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
      const scope = scopeOf(globals, module, runtime === 'node' ? createRequire(process.execPath) : undefined)
      this.compile(runtime, Object.keys(scope))(...Object.values(scope))
      return module.exports
    })
  }

  private compile(runtime: Runtime, parameters: string[]) {
    const { source, nodeSource } = this.bundle
    const filename = runtime === 'node' ? 'node-functions' : PLAIN
    let body = this.compiled.get(filename)
    if (!body) {
      const cachedData = filename === PLAIN ? codeOf(source, parameters, this.compiledAhead) : undefined
      const code = STRICT + (filename === PLAIN ? source : nodeSource)
      body = compileFunction(code, parameters, { filename, cachedData })
      this.compiled.set(filename, body)
    }
    return body
  }
}

function scopeOf(globals: object, module?: object, require?: NodeJS.Require) {
  return { ...globals, module, require }
}
