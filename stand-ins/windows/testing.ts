import { type ChildProcess, fork } from 'node:child_process'
import { onTestFinished } from 'vitest'

export const USER_SID = 'S-1-5-21-7-1001'

type HolderKind = 'shell' | 'console'
type Fault = 'hang' | 'die' | 'babble'
type Holds = Map<string, Process>

export interface Process {
  name: string
  pid: number
  created: number
  parent?: Process
  /** The console host that it is attached to. */
  console?: Process
  onEnd?(): void
}

/** A table of processes, and holders that speak of it over real pipes. */
export class MadeUpWindows {
  /** The verbs of all requests so far. */
  readonly asked: string[] = []
  private readonly table = new Map<number, Process>()
  private readonly helpers = new Map<ChildProcess, { kind: HolderKind; holds: Holds }>()
  private readonly faults = new Map<HolderKind, Fault>()
  // Above every number that this computer gives out.
  private lastPid = 5_000_000

  constructor() {
    onTestFinished(() => {
      for (const helper of this.helpers.keys()) helper.kill('SIGKILL')
    })
  }

  run(name: string, fields: Partial<Process> = {}): Process {
    this.lastPid += 4
    const started = { name, pid: this.lastPid, created: Date.now(), ...fields }
    this.table.set(started.pid, started)
    return started
  }

  /** All but the bridges. */
  running(): Process[] {
    return [...this.table.values()].filter(({ name }) => name !== 'bridge')
  }

  attachedTo(host: Process): Process[] {
    return this.running().filter(({ console }) => console === host)
  }

  end(...processes: Process[]): void {
    for (const ended of processes.filter((one) => this.isAlive(one))) {
      this.vanish(ended)
      ended.onEnd?.()
    }
  }

  /** Ends them without anybody hearing of it. */
  vanish(...processes: Process[]): void {
    for (const { pid } of processes) this.table.delete(pid)
  }

  giveNumberAway(former: Process): Process {
    this.vanish(former)
    return this.run('stranger', { pid: former.pid, created: former.created + 60_000 })
  }

  held(): Process[] {
    return [...this.helpers.values()].flatMap(({ holds }) => [...holds.values()])
  }

  holders(kind: HolderKind): number {
    return [...this.helpers.values()].filter((helper) => helper.kind === kind).length
  }

  breakNext(kind: HolderKind, fault: Fault): void {
    this.faults.set(kind, fault)
  }

  startHolder(kind: HolderKind): ChildProcess {
    const helper = fork(new URL('./holder.mjs', import.meta.url), { execArgv: [], silent: true })
    const holds: Holds = new Map()
    this.helpers.set(helper, { kind, holds })
    helper.on('exit', () => this.helpers.delete(helper))
    helper.on('message', (line: string) => {
      const [verb = '', id = '', argument = ''] = line.split(' ')
      const fault = this.faults.get(kind)
      this.faults.delete(kind)
      this.asked.push(verb)
      if (fault === 'die') helper.kill('SIGKILL')
      if (fault === 'babble') helper.send(`#< CLIXML\r\n\r\nstarted ${id}0 ${Date.now()}\r\n\0\xff`)
      if (fault) return
      const [word, ...rest] = this[kind](verb, holds, id, argument)
      helper.send(`${[word, id, ...rest].join(' ')}\r\n`, () => {})
    })
    return helper
  }

  private shell(verb: string, holds: Holds, id: string, argument: string): unknown[] {
    const held = verb === 'hold' ? this.table.get(Number(argument)) : holds.get(id)
    if (verb === 'hold' && held) holds.set(id, held)
    if (verb === 'hold') return held ? ['started', held.created] : ['gone']
    if (verb === 'kill' && held) this.end(...this.treeOf(held))
    holds.delete(id)
    return ['done']
  }

  private console(verb: string, holds: Holds, id: string, argument: string): unknown[] {
    const [pid, ...values] = argument.split(',')
    const named = this.table.get(Number(pid))
    const held = holds.get(id)
    const members = held ? this.attachedTo(held) : []
    switch (verb) {
      case 'whoami':
        return ['user', USER_SID]
      case 'bind': {
        const [from = 0, to = 0, bridge] = values.map(Number)
        if (!named || named.created < from || named.created > to) return ['unbound']
        return named.console && named.console.parent?.pid === bridge ? ['bound', identity(named.console)] : ['pending']
      }
      case 'hold':
        if (!named || identity(named) !== `${pid}:${values[0]}`) return ['gone']
        holds.set(id, named)
        return ['held']
      case 'scan':
      case 'end':
        if (!held || !this.isAlive(held)) return [held ? 'gone' : 'unknown']
        if (verb === 'scan') return ['members', members.map(identity).join(';') || '-']
        if (members.length > 0) return ['attached', members.map(identity).join(';')]
        this.end(held)
        holds.delete(id)
        return ['ended', held.pid]
      case 'endmembers': {
        const listed = members.filter((member) => argument.split(';').includes(identity(member)))
        this.end(...listed)
        return ['endedmembers', listed.length]
      }
      case 'alive':
        return ['alive', named && named.created <= Number(values[0]) ? 'yes' : 'no']
      default:
        holds.delete(id)
        return ['done']
    }
  }

  private isAlive(one: Process): boolean {
    return this.table.get(one.pid) === one
  }

  private treeOf(root: Process): Process[] {
    return [root, ...this.running().flatMap((child) => (child.parent === root ? this.treeOf(child) : []))]
  }
}

function identity({ pid, created }: Process): string {
  return `${pid}:${BigInt(created) * 10_000n + 116_444_736_000_000_000n}`
}
