import { randomUUID } from 'node:crypto'
import {
  BRIDGE_FEATURES,
  type BridgeMessage,
  type MachineLimits,
  PROTOCOL_VERSION,
  type Prompt,
  type ReportedRunState,
  type ZozuMessage,
} from '@varlo/protocol'
import type { TestCaller } from '@varlo/room-host/testing'
import type { FunctionArgs } from 'convex/server'
import { api } from '../../convex/_generated/api'
import type { Id } from '../../convex/_generated/dataModel'
import { DAY_MS } from '../../convex/lib/durations'

type Caller = Pick<TestCaller, 'query' | 'mutation'>
type Unversioned<Message> = Message extends unknown ? Omit<Message, 'v'> : never
type Start = Partial<FunctionArgs<typeof api.runs.start>>

export interface TestMachineOptions {
  name?: string
  belongsToTeam?: boolean
  /** Wide open unless given. */
  limits?: Partial<MachineLimits>
}

/**
 * Plays a paired machine through the calls that a bridge makes, on a room in memory or a real host. Nothing runs on
 * it, and it goes offline 90 seconds after its last `heartbeat`.
 */
export class TestMachine {
  private afterSeq = 0

  constructor(
    private readonly bridge: Caller,
    readonly machineId: Id<'machines'>,
    readonly token: string,
    private readonly limits: MachineLimits,
  ) {}

  async send(message: Unversioned<BridgeMessage>): Promise<void> {
    await this.bridge.mutation(api.bridge.send, { token: this.token, messages: [{ v: PROTOCOL_VERSION, ...message }] })
  }

  /** As a new bridge process does. */
  async register(tools = ['claude', 'tmux']): Promise<void> {
    const { limits, afterSeq } = this
    const facts = { hostname: 'studio', os: 'linux', bridgeVersion: '0.1.0', tools }
    await this.send({ type: 'register_machine', ...facts, limits, afterSeq })
    await this.send({ type: 'bridge_features', features: [...BRIDGE_FEATURES] })
  }

  async heartbeat(): Promise<void> {
    await this.bridge.mutation(api.bridge.heartbeat, { token: this.token })
  }

  async sayGoodbye(): Promise<void> {
    await this.bridge.mutation(api.bridge.goodbye, { token: this.token })
  }

  /** Reads and acknowledges the next page of what the room has queued. */
  async take(): Promise<ZozuMessage[]> {
    const { messages } = await this.bridge.query(api.bridge.inbox, { token: this.token, afterSeq: this.afterSeq })
    this.afterSeq = messages.at(-1)?.seq ?? this.afterSeq
    await this.bridge.mutation(api.bridge.ack, { token: this.token, upToSeq: this.afterSeq })
    return messages.map(({ message }) => message)
  }

  /** A member starts a run here, Claude Code unless said, and its terminal comes up. Empties the inbox. */
  async start(member: Caller, start: Start = {}): Promise<TestRun> {
    const started = await member.mutation(api.runs.start, {
      machineId: this.machineId,
      harness: 'claude-code',
      ...start,
    })
    await this.startWaiting()
    return new TestRun(this, started.runId, terminalOf(started))
  }

  /** Brings up every terminal that the room has asked for. */
  async startWaiting(): Promise<void> {
    for (const message of await this.take()) {
      if (message.type !== 'start_terminal') continue
      const { terminalId, access, cwd, command: title = 'bash' } = message
      await this.send({ type: 'terminal_started', terminalId, localRef: terminalId, title, tool: 'shell', cwd, access })
    }
  }

  claim(run: TestRun, request: { reserve?: number; maxFiles?: number } = {}) {
    const ref = { token: this.token, terminalRef: run.terminalId }
    return this.bridge.mutation(api.bridge.claimRunMessages, { ...ref, how: 'mid_task', reserve: 0, ...request })
  }
}

/** Of what `runs.start` answered for a start in a terminal. */
export function terminalOf({ terminalId }: { terminalId?: Id<'terminals'> }): Id<'terminals'> {
  if (!terminalId) throw new Error('This run has no terminal.')
  return terminalId
}

/** What a bridge would report of a run in one of its terminals. */
export class TestRun {
  private outputSeq = 0

  constructor(
    private readonly machine: TestMachine,
    readonly runId: Id<'runs'>,
    readonly terminalId: Id<'terminals'>,
  ) {}

  print(data: string): Promise<void> {
    return this.machine.send({ type: 'terminal_output', terminalId: this.terminalId, seq: ++this.outputSeq, data })
  }

  report(state: ReportedRunState, prompt?: Prompt): Promise<void> {
    const source = { kind: 'terminal', terminalId: this.terminalId } as const
    return this.machine.send({ type: 'run_state_changed', source, state, prompt })
  }

  /** Waits for the approval of a command. Gives the prompt's id. */
  async ask(action: string): Promise<string> {
    const promptId = randomUUID()
    await this.report('waiting', { kind: 'approval', text: `Claude Code wants to run ${action}`, action, promptId })
    return promptId
  }

  exit(exitCode = 0): Promise<void> {
    return this.machine.send({ type: 'terminal_ended', terminalId: this.terminalId, exitCode, reason: 'exited' })
  }
}

/** `await pairMachine(room, ana)`: online, registered, and with an empty inbox. */
export async function pairMachine(
  { anonymous }: { anonymous: Caller },
  owner: Caller,
  { name = 'Studio', belongsToTeam, limits }: TestMachineOptions = {},
): Promise<TestMachine> {
  const { code } = await owner.mutation(api.machines.createPairingCode, { name, belongsToTeam })
  const { machineId, token } = await anonymous.mutation(api.bridge.pair, { code, hostname: 'studio', os: 'linux' })
  const wideOpen = { mostOpenAccess: 'open', slots: 16, longestProfileMs: 7 * DAY_MS } as const
  const machine = new TestMachine(anonymous, machineId, token, { ...wideOpen, ...limits })
  await machine.register()
  await machine.take()
  return machine
}
