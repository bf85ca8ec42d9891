// The wrapper, which runs inside the terminal. By itself Codex uses a server that all sessions share, whose hooks know
// nothing of this terminal. So the wrapper starts a server for this session alone, and Codex's screen on top of it.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { messageOf } from '@varlo/protocol/messageOf'
import { localRequest } from '../local/localClient'
import { type Environment, spawnExecutable } from '../platform'
import { codexRunsOwnServer, refusedBesideRemote, serverOptions } from './codexArguments'
import { type ByEvent, codexServerConfig } from './codexHooks'
import { folderOptions } from './folderTrust'
import { hookTrust, type TrustVerdict } from './hookTrust'
import { freeSocketPath, serverReady, stopServer } from './serverProcess'

const START_MS = 15_000
const REGISTER_MS = 5000
const SIGNAL_NUMBERS: Record<string, number> = { SIGHUP: 1, SIGINT: 2, SIGQUIT: 3, SIGKILL: 9, SIGTERM: 15 }
const HANDLED_SIGNALS = ['SIGHUP', 'SIGINT', 'SIGTERM'] as const
const WITHOUT_ROOM =
  "So this session runs without the room: it won't report its state, send approvals to the room, or hear the room's messages."

type SessionOptions = { bridgeSocket: string; bridge: string[]; env?: Environment; startMs?: number }

/** Gives Codex's exit code. Whatever fails on the way, the person gets their Codex. */
export async function runCodexSession([program, ...args]: string[], options: SessionOptions): Promise<number> {
  if (!program) throw new Error('Usage: varlo-bridge codex -- codex [ARGS]')
  const { env = process.env } = options
  const { VARLO_TERMINAL_REF: terminalId, VARLO_TERMINAL_SECRET: secret } = env
  const runUnchanged = (warning?: string) => {
    if (warning) console.error(`Varlo Roda: ${warning}`)
    return runInTerminal(program, args, env)
  }
  if (!terminalId || !secret || process.platform === 'win32' || !codexRunsOwnServer(args)) return runUnchanged()
  const refused = refusedBesideRemote(args)
  if (refused) return runUnchanged(`Codex doesn't take ${refused} on the bridge's app server. ${WITHOUT_ROOM}`)

  let socket: string
  try {
    socket = await freeSocketPath(terminalId)
  } catch (error) {
    return runUnchanged(`${messageOf(error)} So this Codex session won't hear the room's messages.`)
  }
  const server = new OwnServer({ ...options, env, program, args, socket, identity: { terminalId, secret } })
  const cleanUpAndExit = (signal: NodeJS.Signals) => void server.cleanUp().then(() => process.exit(codeOf(signal)))
  let folder: string[] = []
  const warning = await handlingSignals(cleanUpAndExit, async () => {
    const problem = await server.start()
    if (!problem) folder = await folderOptions(socket, args)
    return problem
  })
  if (warning) return runUnchanged(warning)
  const code = await runInTerminal(program, ['--remote', `unix://${socket}`, ...folder, ...args], env)
  await handlingSignals(cleanUpAndExit, () => server.cleanUp())
  // Codex has just named that server for going on with the session.
  console.error("Varlo Roda: this session's app server has ended with it. To go on, run: codex resume")
  return code
}

type ServerFacts = SessionOptions & { program: string; args: string[]; socket: string; identity: object }

class OwnServer {
  private process: ChildProcess | undefined
  private isRegistered = false
  private cleaning: Promise<void> | undefined

  constructor(private readonly facts: ServerFacts) {}

  /** Gives the warning for the person when the session has to do without it. */
  async start(): Promise<string | undefined> {
    let verdict = await this.launch()
    // Another version of Codex may hash hooks in another way, but it says which hashes it expects.
    if (verdict?.hashes) {
      await this.stop()
      verdict = await this.launch(verdict.hashes)
    }
    if (verdict && !verdict.problem && !this.cleaning) {
      this.isRegistered = true
      await this.tellBridge({ socket: this.facts.socket, pid: this.process?.pid, wrapper: process.pid })
      await this.cleaning
      return undefined
    }
    await this.cleanUp()
    if (!verdict) return "Codex's app server didn't start, so this session runs without the room's messages."
    return `${verdict.codex ?? 'This Codex'} won't run the bridge's hooks: ${verdict.problem}. ${WITHOUT_ROOM}`
  }

  cleanUp(): Promise<void> {
    this.cleaning ??= this.stop().then(() => (this.isRegistered ? this.tellBridge({ ended: true }) : undefined))
    return this.cleaning
  }

  private async launch(hashes?: ByEvent): Promise<TrustVerdict | undefined> {
    if (this.cleaning) return undefined
    const { program, args, socket, bridge, env, startMs = START_MS } = this.facts
    const given = serverOptions(args)
    const { values, keys } = codexServerConfig(bridge, { given, hashes })
    const words = ['app-server', '--listen', `unix://${socket}`, ...given, ...values.flatMap((value) => ['-c', value])]
    const options = { env: { ...env, VARLO_CODEX_RELAY: '1' }, stdio: 'ignore', detached: true } as const
    this.process = spawnExecutable(program, words, options).on('error', () => {})
    return (await serverReady(socket, this.process, startMs)) ? hookTrust(socket, keys) : undefined
  }

  private async stop(): Promise<void> {
    await stopServer(this.process)
    await rm(this.facts.socket, { force: true }).catch(() => {})
  }

  private async tellBridge(news: object): Promise<void> {
    const request = { type: 'codex-server', ...this.facts.identity, ...news }
    await localRequest(this.facts.bridgeSocket, request, { timeoutMs: REGISTER_MS }).catch(() => {})
  }
}

async function runInTerminal(program: string, args: string[], env: Environment): Promise<number> {
  const child = spawnExecutable(program, args, { env, stdio: 'inherit' })
  // The program gets Ctrl+C from the terminal itself.
  const passOn = (signal: NodeJS.Signals) => void (signal !== 'SIGINT' && child.kill(signal))
  try {
    const [code, signal] = await handlingSignals(passOn, () => once(child, 'exit'))
    return code ?? codeOf(signal)
  } catch (error) {
    console.error(`Couldn't start ${program}: ${messageOf(error)}`)
    return 127
  }
}

async function handlingSignals<T>(handle: (signal: NodeJS.Signals) => void, work: () => Promise<T>): Promise<T> {
  for (const signal of HANDLED_SIGNALS) process.on(signal, handle)
  try {
    return await work()
  } finally {
    for (const signal of HANDLED_SIGNALS) process.off(signal, handle)
  }
}

function codeOf(signal: NodeJS.Signals): number {
  return 128 + (SIGNAL_NUMBERS[signal] ?? 0)
}
